#include "grid/BackgroundWork.h"

#include "ui/look/DesignTokens.h"
#include "ui/Labels.h"

#include <QLayout>
#include <QProgressBar>
#include <QPushButton>

using namespace std::chrono_literals;

// A job that ends sooner is not worth a line that flashes up.
static constexpr auto patience = 300ms;
static constexpr auto tick = 100ms;

BackgroundWork::BackgroundWork(const QString &title, QWidget *parent)
    : GridStrip(Qt::TopEdge, DesignTokens::Font::caption(), parent),
      m_bar(new QProgressBar)
{
    setText(title);
    m_bar->setTextVisible(false);
    m_bar->setFixedWidth(160);
    m_bar->setAccessibleName(title);
    layout()->addWidget(m_bar);

    QPushButton *stopButton = makeSmallButton("Stop");
    connect(stopButton, &QPushButton::clicked, this, [this] {
        stop();
        emit stoppedByUser();
    });
    layout()->addWidget(stopButton);

    connect(&m_ticks, &QTimer::timeout, this, &BackgroundWork::showProgress);
}

void BackgroundWork::stop()
{
    m_request.stop();
    m_ticks.stop();
    hide();
}

std::shared_ptr<WorkProgress> BackgroundWork::begin()
{
    m_progress = std::make_shared<WorkProgress>();
    m_progress->stop = m_request.begin();
    m_ticks.start(patience);
    return m_progress;
}

bool BackgroundWork::end(const WorkProgress &progress)
{
    if (progress.stop.stop_requested())
        return false;
    stop();
    return true;
}

void BackgroundWork::showProgress()
{
    m_bar->setVisible(m_progress->fraction > 0); // some jobs cannot tell
    m_bar->setValue(int(m_progress->fraction * m_bar->maximum()));
    m_ticks.setInterval(tick);
    show();
}
