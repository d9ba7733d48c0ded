#include "tabcontent/mongo/MongoQueryFooterView.h"

#include "ui/Labels.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QToolButton>

using namespace DesignTokens;

static DynamicColor colorOf(MongoQueryFooterView::StatusKind kind)
{
    using enum MongoQueryFooterView::StatusKind;
    return kind == error ? Color::systemRed : kind == warning ? Color::warning : Color::secondaryLabel;
}

QStringList MongoQueryFooterView::State::pickerOptions() const
{
    const bool isUnlisted = !selectedDatabase.isEmpty() && !databases.contains(selectedDatabase);
    return isUnlisted ? QStringList { selectedDatabase } + databases : databases;
}

MongoQueryFooterView::MongoQueryFooterView(QWidget *parent)
    : BNThemedView(Color::windowBackground, Qt::TopEdge, parent),
      m_picker(new QComboBox),
      m_refresh(makeSymbolButton("arrow.clockwise", "Refresh database list")),
      m_status(new ElidedLabel({}, Font::caption()))
{
    setFixedHeight(Metric::footer);
    m_picker->setAccessibleName("Database");
    m_picker->setProperty("small", true);
    m_picker->setFont(Font::caption());
    m_picker->setMinimumWidth(140);
    m_picker->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    m_status->setObjectName("status");
    m_status->setElideMode(Qt::ElideMiddle);
    m_status->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    // However long a message is, it takes only the room that the controls leave.
    m_status->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    connect(m_picker, &QComboBox::textActivated, this, &MongoQueryFooterView::databasePicked);
    connect(m_refresh, &QToolButton::clicked, this, &MongoQueryFooterView::refreshRequested);

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(16, 0, 12, 0);
    row->setSpacing(Metric::gap);
    row->addWidget(new Label("Database", Font::caption(), Color::secondaryLabel));
    row->addWidget(m_picker);
    row->addWidget(m_refresh);
    row->addWidget(m_status, 1);
    setState({});
}

void MongoQueryFooterView::setState(const State &state)
{
    const QStringList options = state.pickerOptions();
    showOptions(options);
    m_picker->setCurrentIndex(options.isEmpty() ? 0 : int(options.indexOf(state.selectedDatabase)));
    m_picker->setEnabled(!options.isEmpty() && !state.isRefreshing);
    m_refresh->setEnabled(!state.isRefreshing);
    m_status->setText(state.status);
    m_status->setColor(colorOf(state.statusKind));
}

/// A query that ends while the picker is open must not rebuild its list.
void MongoQueryFooterView::showOptions(const QStringList &options)
{
    if (std::exchange(m_shownOptions, options) == options)
        return;
    m_picker->clear();
    m_picker->addItems(options.isEmpty() ? QStringList { "—" } : options);
}
