#include "tablemode/filter/FilterRowView.h"

#include "ui/Labels.h"
#include "ui/look/Symbols.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QToolButton>

using namespace DesignTokens;

FilterRowView::FilterRowView(FilterCondition filter, const QStringList &columns, QWidget *parent)
    : QWidget(parent),
      m_filter(std::move(filter)),
      m_combinator(new QPushButton),
      m_column(new QComboBox),
      m_operator(new QComboBox),
      m_value(new QLineEdit(m_filter.value))
{
    m_combinator->setFont(Font::footnoteMedium());
    connect(m_combinator, &QPushButton::clicked, this, &FilterRowView::combinatorToggled);

    m_column->setAccessibleName("Column");
    setColumns(columns);
    m_operator->setAccessibleName("Operator");
    for (const FilterOperator op : allCases<FilterOperator>())
        m_operator->addItem(rawValue(op));
    m_operator->setCurrentIndex(int(m_filter.op));
    m_value->setAccessibleName("Value");
    m_value->setPlaceholderText("value");
    m_value->setFont(Font::monoSmall());
    connect(m_column, &QComboBox::currentIndexChanged, this, &FilterRowView::readControls);
    connect(m_operator, &QComboBox::currentIndexChanged, this, &FilterRowView::readControls);
    connect(m_value, &QLineEdit::textChanged, this, &FilterRowView::readControls);
    m_value->installEventFilter(this);

    QToolButton *apply = makeSymbolButton("checkmark.circle.fill", "Apply filter", 24, Metric::icon);
    apply->setIcon(symbol("checkmark.circle.fill", Color::systemGreen));
    connect(apply, &QToolButton::clicked, this, &FilterRowView::applyRequested);
    QToolButton *remove = makeSymbolButton("xmark.circle.fill", "Remove filter", 24, Metric::icon);
    connect(remove, &QToolButton::clicked, this, &FilterRowView::removeRequested);

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins({});
    row->setSpacing(4);
    const std::pair<QWidget *, int> widths[] {
        { m_combinator, 48 }, { m_column, 160 }, { m_operator, 124 }, { m_value, 180 }
    };
    for (const auto &[control, width] : widths) {
        control->setProperty("small", true);
        control->setFixedWidth(width);
        row->addWidget(control);
    }
    row->addWidget(apply);
    row->addWidget(remove);
    row->addStretch();

    m_value->setVisible(takesValue(m_filter.op));
    setFocusProxy(takesValue(m_filter.op) ? static_cast<QWidget *>(m_value) : m_operator);
}

void FilterRowView::setColumns(const QStringList &columns)
{
    const QSignalBlocker isNoEdit(m_column);
    m_column->clear();
    m_column->addItems(columns);
    m_column->setCurrentIndex(int(columns.indexOf(m_filter.column)));
}

void FilterRowView::setCombinator(std::optional<FilterCombinator> combinator)
{
    m_combinator->setText(combinator ? rawValue(*combinator) : QString());
    m_combinator->setVisible(combinator.has_value());
}

bool FilterRowView::eventFilter(QObject *watched, QEvent *event)
{
    const auto *press = event->type() == QEvent::KeyPress ? static_cast<const QKeyEvent *>(event) : nullptr;
    if (!press || (press->key() != Qt::Key_Return && press->key() != Qt::Key_Enter))
        return QWidget::eventFilter(watched, event);
    emit applyRequested();
    // Else the window would press the button that has the keyboard now that this row is gone.
    return true;
}

void FilterRowView::readControls()
{
    if (m_column->currentIndex() >= 0)
        m_filter.column = m_column->currentText();
    m_filter.op = FilterOperator(m_operator->currentIndex());
    m_filter.value = m_value->text();
    m_value->setVisible(takesValue(m_filter.op));
    emit edited(m_filter);
}
