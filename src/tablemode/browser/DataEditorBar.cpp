#include "tablemode/browser/DataEditorBar.h"

#include "platform/text/CountText.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/feedback/ProgressBarView.h"

#include <QBoxLayout>
#include <QPushButton>

using namespace DesignTokens;

static QWidget *makeGroup(std::initializer_list<QWidget *> widgets, int spacing)
{
    auto *group = new QWidget;
    auto *row = new QHBoxLayout(group);
    row->setContentsMargins({});
    row->setSpacing(spacing);
    for (QWidget *widget : widgets)
        row->addWidget(widget);
    return group;
}

DataEditorBar::DataEditorBar(QWidget *parent)
    : BNThemedView(Color::windowBackground, Qt::TopEdge, parent),
      m_insertButton(makeButton("Insert Row", &DataEditorBar::insertRowRequested, symbol("plus", Color::systemGreen))),
      m_deleteButton(makeButton("Delete Row", &DataEditorBar::deleteRowsRequested, symbol("minus", Color::systemRed))),
      m_progress(new ProgressBarView),
      m_count(new Label({}, Font::captionMedium(), Color::systemOrange)),
      m_pendingGroup(makePendingGroup()),
      m_noticeText(new Label({}, Font::caption(), Color::tertiaryLabel)),
      m_notice(makeGroup({ new SymbolView("lock", Color::tertiaryLabel, 12), m_noticeText }, 4)),
      m_message(new ElidedLabel({}, Font::caption()))
{
    m_insertButton->setFlat(true);
    m_deleteButton->setFlat(true);

    auto *row = new QHBoxLayout;
    row->setSpacing(0); // flat buttons bring their own room, and the smallest window has none to spare
    row->addStrut(Metric::smallControlHeight);
    row->addWidget(m_insertButton);
    row->addWidget(m_deleteButton);
    row->addStretch();
    row->addWidget(m_pendingGroup);
    row->addWidget(m_notice);

    // A line of its own: beside the buttons a server's message would be cut before it gives the reason. It has its room
    // also while it is empty, or the rows above would move from under the pointer whenever a message comes or goes.
    m_message->setFixedHeight(16);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(Metric::gap, 5, Metric::gap, 4);
    column->setSpacing(4);
    column->addWidget(m_message);
    column->addLayout(row);
    setState({});
}

QPushButton *DataEditorBar::makeButton(const QString &title, void (DataEditorBar::*request)(), const QIcon &icon)
{
    QPushButton *button = makeSmallButton(title);
    button->setIcon(icon);
    button->setIconSize({ 12, 12 });
    connect(button, &QPushButton::clicked, this, request);
    return button;
}

QWidget *DataEditorBar::makePendingGroup()
{
    m_progress->setFixedWidth(40);
    QPushButton *commit
        = makeButton("Commit", &DataEditorBar::commitRequested, symbol("checkmark.bold", Color::accentFillText));
    commit->setDefault(true);
    return makeGroup({ m_progress, makeGroup({ new SymbolView("circle.fill", Color::systemOrange, 7), m_count }, 4),
                       makeButton("Preview SQL", &DataEditorBar::previewRequested),
                       makeButton("Discard", &DataEditorBar::discardRequested), commit },
                     Metric::gap);
}

void DataEditorBar::setState(const State &state)
{
    const bool hasChanges = state.changeCount > 0;
    m_insertButton->setVisible(state.canInsert);
    m_deleteButton->setVisible(state.canDeleteRows);
    m_pendingGroup->setVisible(hasChanges);
    m_count->setText(counted(state.changeCount, "pending change"));
    m_notice->setVisible(!hasChanges && !state.canModifyRows);
    m_noticeText->setText(state.canInsert ? "Existing rows need a primary key" : "Read-only");

    // Rows can be added and deleted meanwhile, for the next commit.
    for (QPushButton *button : m_pendingGroup->findChildren<QPushButton *>())
        button->setEnabled(!state.isCommitting);
    if (state.isCommitting)
        m_progress->startAnimating();
    else
        m_progress->stopAnimating();

    if (state.commitError)
        showMessage(*state.commitError, Color::systemRed, "Commit failed: ");
    else if (!state.commitNote.isEmpty())
        showMessage(state.commitNote, Color::systemOrange, "Committed: ");
    else
        showMessage(state.rowLimit ? "Showing only the first " + counted(*state.rowLimit, "row") : "",
                    Color::secondaryLabel);
}

void DataEditorBar::showMessage(const QString &message, DynamicColor color, const QString &spokenStart)
{
    m_message->setText(message);
    m_message->setColor(color);
    m_message->setToolTip(plainToolTip(message));
    m_message->setAccessibleName(spokenStart + message);
}
