#include "snapshot/views/bring/PlanBoxes.h"

#include "platform/RawValue.h"
#include "platform/text/CountText.h"
#include "snapshot/views/SheetParts.h"
#include "snapshot/views/bring/BoxParts.h"
#include "snapshot/views/bring/RuleRows.h"
#include "snapshot/views/bring/model/LocalSnapshotViewModel.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/ConnectionStatusDotView.h"
#include "ui/controls/InlineButton.h"
#include "ui/controls/WrappingLabel.h"
#include "ui/forms/FormBindings.h"

#include <QGroupBox>
#include <QMenu>

using namespace DesignTokens;

namespace {

QString messageOf(const SnapshotPlanWarning &warning)
{
    switch (warning.kind) {
    case SnapshotPlanWarning::Kind::relationshipTruncated:
        return "A high-fan-out relationship was limited to " + groupedDigits(warning.limit)
            + " rows per selected parent.";
    case SnapshotPlanWarning::Kind::rowBudgetReached:
        return "Planning stopped at the " + groupedDigits(warning.limit)
            + " row safety budget. Increase/review the scope before running.";
    case SnapshotPlanWarning::Kind::rowsMayBeHidden:
        return "Row-level security may hide rows of " + warning.table.description()
            + " from this login. Hidden rows are not copied.";
    case SnapshotPlanWarning::Kind::parentsHidden:
        return "The related data needs rows of " + warning.table.description()
            + " that the source does not show to this login. It cannot be copied without them.";
    case SnapshotPlanWarning::Kind::tableWithoutPrimaryKey:
        return warning.table.description() + " has no primary key and cannot be executed safely.";
    case SnapshotPlanWarning::Kind::tableUnreadable: break;
    }
    return warning.table.description();
}

/// What prevents the copy comes first. A login of few rights may meet dozens of tables that it cannot read.
QStringList textsOf(const QList<SnapshotPlanWarning> &warnings)
{
    QStringList obstacles, others, unreadable;
    for (const SnapshotPlanWarning &warning : warnings) {
        const bool isUnreadable = warning.kind == SnapshotPlanWarning::Kind::tableUnreadable;
        (warning.preventsCopy() ? obstacles : isUnreadable ? unreadable : others).append(messageOf(warning));
    }
    if (!unreadable.isEmpty())
        others << "This login may not read " + unreadable.join(", ") + ". The rows there are not copied.";
    obstacles << others;
    obstacles.removeDuplicates();
    return obstacles;
}

QWidget *makeTableList(const LocalSnapshotPlan &plan, const SnapshotTableID &startingTable)
{
    auto *list = new QWidget;
    auto *grid = new QGridLayout(list);
    grid->setContentsMargins({});
    grid->setHorizontalSpacing(16);
    grid->setVerticalSpacing(4);
    grid->setColumnMinimumWidth(1, 60);
    grid->setColumnStretch(2, 1);
    for (int row = 0; const SnapshotTablePlan &planned : plan.tables) {
        grid->addWidget(new ElidedLabel(planned.table.description(), Font::monoSmall()), row, 0);
        grid->addWidget(new Label(groupedDigits(planned.rowCount), Font::small(), Color::secondaryLabel), row, 1,
                        Qt::AlignRight);
        grid->addWidget(new Label(planned.table == startingTable ? "Starting row" : "Related data", Font::caption(),
                                  Color::tertiaryLabel),
                        row++, 2);
    }
    return list;
}

/// For those that still wait for a choice. One that was made stays. `note` then tells which do not offer the option.
QPushButton *makeMenuForUnresolved(LocalSnapshotViewModel &model, Label *note)
{
    QPushButton *button = makeSmallButton("Choose for all…");
    button->setAutoDefault(false);
    button->setMenu(new QMenu(button));
    using Rule = SnapshotSanitizationRule;
    for (const SnapshotPrivacyRuleOption option : { Rule::redact, Rule::null, Rule::safeToPreserve })
        button->menu()->addAction(optionLabel(option), [&model, note, option] {
            model.setPrivacyOptionOfUnresolved(option);
            QStringList others;
            for (const SensitiveColumnCandidate &candidate : model.privacy().unresolvedCandidates())
                others << candidate.id.description();
            note->setText("“" + optionLabel(option) + "” is not possible for " + others.join(", ")
                          + ". Choose another rule there.");
            note->setVisible(!others.isEmpty());
        });
    return button;
}

QWidget *makePrivacyStatus(LocalSnapshotViewModel &model)
{
    auto *status = new QWidget;
    QVBoxLayout *column = flushColumn(status);
    column->setSpacing(Metric::gap);
    QHBoxLayout *row = flushRow();
    row->setSpacing(Metric::gap);
    column->addLayout(row);
    auto *note = new WrappingLabel({}, Font::caption(), Color::systemOrange);
    note->hide();
    column->addWidget(note);
    if (const qsizetype count = model.privacy().automaticCandidates().size()) {
        row->addWidget(new SymbolNote("checkmark.circle", counted(count, "field") + " automatically protected",
                                      Color::secondaryLabel, Font::body()));
    }
    row->addStretch(1);
    auto *ready = new SymbolNote("checkmark.circle.fill", "Ready", Color::success, Font::body());
    auto *unresolved = new SymbolNote("exclamationmark.triangle", {}, Color::systemOrange, Font::body());
    row->addWidget(ready);
    row->addWidget(unresolved);
    QPushButton *forAll = makeMenuForUnresolved(model, note);
    row->addWidget(forAll);

    FormBindings *bindings = makeBindings(model, status);
    bindings->onRefresh([&model, ready, unresolved, forAll, note] {
        const qsizetype count = model.privacy().unresolvedCandidates().size();
        unresolved->label()->setText(QString::number(count) + (count == 1 ? " needs review" : " need review"));
        unresolved->setVisible(count > 0);
        forAll->setVisible(count > 1);
        ready->setVisible(count == 0);
        note->hide(); // it was about the columns that were left before
    });
    bindings->refresh();
    return status;
}

}

QWidget *makeSourceRowBox(const LocalSnapshotViewModel &model)
{
    const Connection &source = model.sourceConnection();
    const DynamicColor color = displayColor(source.environment);
    auto *dot = new SymbolView("circle.fill", color, 10);
    auto *row = new QHBoxLayout;
    row->setContentsMargins(4, 0, 0, 0);
    row->setSpacing(16);
    row->addWidget(dot);
    row->addWidget(makeTitleWithNote(
                       new ElidedLabel(source.name, Font::bodyMedium()),
                       new ElidedLabel(model.root().table.description(), Font::monoCaption(), Color::secondaryLabel)),
                   1);
    row->addWidget(new Label(QString(rawValue(source.environment)).toUpper(), Font::footnoteSemibold(), color));

    auto *box = new QGroupBox("Source row");
    makeBoxColumn(box)->addLayout(row);
    return box;
}

QWidget *makeRelatedDataBox(const LocalSnapshotViewModel &model)
{
    const LocalSnapshotPlan &plan = model.plan().value();
    QWidget *details = makeSection();
    details->layout()->addWidget(makeTableList(plan, model.startingTable()));

    auto *totals = new QHBoxLayout;
    totals->setSpacing(4);
    totals->addWidget(
        new SymbolNote("tablecells", counted(totalRowCount(plan.tables), "row"), Color::label, Font::bodyMedium()), 0,
        Qt::AlignVCenter);
    totals->addWidget(new Label("across " + counted(plan.tables.size(), "table"), Font::body(), Color::secondaryLabel));
    totals->addStretch(1);
    totals->addWidget(makeDisclosureButton("Show details", details, "Hide details"));

    auto *box = new QGroupBox("Related data");
    QVBoxLayout *column = makeBoxColumn(box);
    column->addLayout(totals);
    column->addWidget(
        new WrappingLabel("Starting from " + model.root().table.description()
                              + ". Brindle follows foreign keys so the local row keeps the context it needs.",
                          Font::caption(), Color::secondaryLabel));
    column->addWidget(details);
    for (const QString &warning : textsOf(plan.warnings))
        column->addWidget(makeWarning(warning));
    return box;
}

QWidget *makePrivacyBox(LocalSnapshotViewModel &model)
{
    const PrivacyChoices &privacy = model.privacy();
    auto *box = new QGroupBox("Privacy");
    QVBoxLayout *column = makeBoxColumn(box);
    if (privacy.candidates().isEmpty()) {
        column->addWidget(new SymbolNote("checkmark.circle", "No sensitive columns were detected from schema metadata.",
                                         Color::secondaryLabel, Font::body()));
    } else {
        column->addWidget(makePrivacyStatus(model));
    }
    if (const auto candidates = privacy.reviewRequiredCandidates(); !candidates.isEmpty())
        column->addWidget(makeRuleRows(model, candidates));
    if (const auto candidates = privacy.automaticCandidates(); !candidates.isEmpty()) {
        QWidget *rows = makeRuleRows(model, candidates);
        column->addWidget(makeDisclosureButton("Review all " + counted(privacy.candidates().size(), "field"), rows,
                                               "Hide automatic rules"),
                          0, Qt::AlignLeft);
        column->addWidget(rows);
    }
    const auto others = privacy.unsuspected(false), ids = privacy.unsuspected(true);
    if (const qsizetype count = others.size() + ids.size()) {
        QWidget *rows = makeRuleRows(model, others.isEmpty() ? ids : others);
        column->addWidget(makeDisclosureButton("Look through " + counted(count, "other column")
                                                   + ", copied as they are unless you choose otherwise",
                                               rows, "Hide the other columns"),
                          0, Qt::AlignLeft);
        column->addWidget(rows);
        if (!others.isEmpty() && !ids.isEmpty()) {
            QWidget *idRows = makeRuleRows(model, ids);
            auto *button = makeDisclosureButton("Show " + counted(ids.size(), "id"), idRows, "Hide the ids");
            rows->layout()->addWidget(button);
            rows->layout()->setAlignment(button, Qt::AlignLeft);
            rows->layout()->addWidget(idRows);
        }
    }
    column->addWidget(new WrappingLabel(
        "Local de-identification reduces accidental exposure. It is not a guarantee of legal anonymization.",
        Font::caption(), Color::tertiaryLabel));
    return box;
}
