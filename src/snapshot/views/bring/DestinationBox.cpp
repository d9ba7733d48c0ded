#include "snapshot/views/bring/DestinationBox.h"

#include "snapshot/views/SheetParts.h"
#include "snapshot/views/bring/BoxParts.h"
#include "snapshot/views/bring/model/LocalSnapshotViewModel.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/Badge.h"
#include "ui/forms/FormBindings.h"

#include <QPushButton>
#include <QRadioButton>
#include <QStyleOptionButton>
#include <QStylePainter>

using namespace DesignTokens;
using Mode = DestinationChoice::Mode;

namespace {

/// A radio button with a second line, that takes a click anywhere.
class OptionRow final : public QRadioButton {
public:
    using QRadioButton::QRadioButton;

    QSize sizeHint() const override { return { QRadioButton::sizeHint().width(), 2 * lineHeight }; }

protected:
    bool hitButton(const QPoint &) const override { return true; }

    void paintEvent(QPaintEvent *) override
    {
        QStylePainter painter(this);
        QStyleOptionButton option;
        initStyleOption(&option);
        option.rect.setHeight(lineHeight);
        painter.drawControl(QStyle::CE_RadioButton, option);
        painter.setFont(Font::caption());
        painter.setPen(isEnabled() ? Color::secondaryLabel : Color::quaternaryLabel);
        const QRect title = style()->subElementRect(QStyle::SE_RadioButtonContents, &option, this);
        painter.drawText(title.translated(0, lineHeight), Qt::AlignTop, accessibleDescription());
    }

private:
    static constexpr int lineHeight = 20;
};

QString titleOf(const DestinationChoice &choice)
{
    if (choice.mode == Mode::docker)
        return "Automatic · " + choice.serverName();
    const std::optional<Connection> selected = choice.selected();
    if (choice.mode == Mode::localPostgreSQL)
        return "Local PostgreSQL · " + (selected ? choice.labelOf(*selected) : "Choose server");
    return "Existing · " + (selected ? choice.labelOf(*selected) : "Choose database");
}

QString descriptionOf(const DestinationChoice &choice)
{
    if (choice.mode == Mode::localPostgreSQL)
        return "Creates a fresh local database and manages it as a snapshot.";
    if (choice.mode == Mode::existing)
        return "Advanced · Writes into a compatible local database that you manage.";
    if (choice.canUse(Mode::docker))
        return "Isolated Docker snapshot. Brindle manages its lifecycle.";
    return choice.capabilities.dockerAvailable ? "The PostgreSQL client tools are missing."
                                               : "Docker is currently unavailable.";
}

QString subtitleOf(Mode mode, const DestinationChoice &choice)
{
    if (mode == Mode::localPostgreSQL)
        return "Creates a fresh database on one of your local servers.";
    if (mode == Mode::existing)
        return "Advanced · Requires a compatible schema and empty affected tables.";
    return choice.isSupabaseSource ? "Uses a compatible Supabase PostgreSQL runtime."
                                   : "Creates an isolated PostgreSQL snapshot automatically.";
}

constexpr struct {
    Mode mode;
    const char *title;
    const char *symbolName;
} modes[] = {
    { Mode::docker, "Automatic — Docker", "shippingbox" },
    { Mode::localPostgreSQL, "Local PostgreSQL server", "externaldrive.connected.to.line.below" },
    { Mode::existing, "Existing database", "cylinder.split.1x2" },
};

}

DestinationBox::DestinationBox(LocalSnapshotViewModel &model)
    : QGroupBox("Destination"),
      m_model(model),
      m_bindings(makeBindings(model, this))
{
    QWidget *detecting
        = makeSpinnerRow(new Label("Choosing the best local snapshot backend…", Font::body(), Color::secondaryLabel));
    auto *detected = new QWidget;
    stackFlush(detected, { makeSummary(), makeOptions(), makeObstacleNote(), makeConnectionPicker() });
    detected->layout()->setSpacing(12);
    m_bindings->showWhen(detecting, [this] { return m_model.isDetectingCapabilities(); });
    m_bindings->showWhen(detected, [this] { return !m_model.isDetectingCapabilities(); });

    QVBoxLayout *column = makeBoxColumn(this);
    column->addWidget(detecting);
    column->addWidget(detected);
    m_bindings->refresh();
}

QWidget *DestinationBox::makeSummary()
{
    auto *summary = new QWidget;
    QHBoxLayout *row = flushRow(summary);
    row->setSpacing(12);
    for (const auto &each : modes) {
        auto *mark = new SymbolView(each.symbolName, Color::secondaryLabel, 18);
        row->addWidget(mark);
        m_bindings->showWhen(mark, [this, mode = each.mode] { return m_model.destination().mode == mode; });
    }

    auto *title = new ElidedLabel({}, Font::bodyMedium());
    auto *recommended = new Badge("Recommended", Color::secondaryLabel);
    auto *description = new ElidedLabel({}, Font::caption(), Color::secondaryLabel);
    QHBoxLayout *titleLine = flushRow();
    titleLine->setSpacing(Metric::gap);
    titleLine->addWidget(title);
    titleLine->addWidget(recommended);
    titleLine->addStretch();
    QVBoxLayout *texts = flushColumn();
    texts->setSpacing(2);
    texts->addLayout(titleLine);
    texts->addWidget(description);
    row->addLayout(texts, 1);

    auto *change = new QPushButton;
    change->setAutoDefault(false);
    row->addWidget(change);
    connect(change, &QPushButton::clicked, this, [this] {
        m_showsOptions = !m_showsOptions;
        m_bindings->refresh();
    });

    m_bindings->onRefresh([=, this] {
        const DestinationChoice &choice = m_model.destination();
        title->setText(titleOf(choice));
        recommended->setVisible(choice.mode == Mode::docker && choice.isReady());
        description->setText(descriptionOf(choice));
        change->setText(m_showsOptions ? "Done" : "Change…");
        change->setEnabled(!m_model.isBusy());
    });
    return summary;
}

QWidget *DestinationBox::makeOptions()
{
    QWidget *options = makeSection();
    for (const auto &each : modes) {
        auto *row = new OptionRow(each.title);
        options->layout()->addWidget(row);
        connect(row, &OptionRow::clicked, this, [this, mode = each.mode] { m_model.chooseDestination(mode); });
        m_bindings->onRefresh([this, row, mode = each.mode] {
            const DestinationChoice &choice = m_model.destination();
            row->setAccessibleDescription(subtitleOf(mode, choice));
            row->setChecked(choice.mode == mode);
            row->setEnabled(choice.canUse(mode) && !m_model.isBusy());
            row->setToolTip(choice.obstacleTo(mode).value_or(QString()));
            row->setVisible(mode != Mode::localPostgreSQL || !choice.isSupabaseSource);
        });
    }
    m_bindings->showWhen(options, [this] { return m_showsOptions; });
    return options;
}

QWidget *DestinationBox::makeObstacleNote()
{
    SymbolNote *note = makeWarning({});
    m_bindings->onRefresh([this, note] {
        const auto obstacle = m_model.destination().obstacleTo(m_model.destination().mode);
        note->label()->setText(obstacle.value_or(QString()));
        note->setVisible(obstacle.has_value());
    });
    return note;
}

QWidget *DestinationBox::makeConnectionPicker()
{
    auto *title = new Label({}, Font::body(), Color::secondaryLabel);
    auto *picker = new QComboBox;
    picker->setObjectName("connection");
    picker->setFixedWidth(320);
    connect(picker, &QComboBox::activated, this,
            [this, picker] { m_model.selectConnection(picker->currentData().toUuid()); });

    auto *line = new QWidget;
    QHBoxLayout *row = flushRow(line);
    row->setSpacing(12);
    row->addWidget(title);
    row->addWidget(picker);
    row->addStretch();

    m_bindings->onRefresh([=, this, listed = QList<Connection>()]() mutable {
        const DestinationChoice &choice = m_model.destination();
        if (const QList<Connection> candidates = choice.candidates(choice.mode); candidates != listed) {
            listed = candidates;
            picker->clear();
            for (const Connection &candidate : candidates)
                picker->addItem(choice.labelOf(candidate), candidate.id);
        }
        const std::optional<Connection> selected = choice.selected();
        picker->setCurrentIndex(selected ? picker->findData(selected->id) : -1);
        picker->setAccessibleName(choice.mode == Mode::existing ? "Existing destination" : "Local PostgreSQL server");
        title->setText(choice.mode == Mode::existing ? "Connection" : "Server");
        line->setVisible(!listed.isEmpty());
    });
    return line;
}
