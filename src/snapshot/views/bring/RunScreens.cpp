#include "snapshot/views/bring/RunScreens.h"

#include "model/connection/SnapshotSummary.h"
#include "platform/text/CountText.h"
#include "snapshot/views/SheetParts.h"
#include "snapshot/views/bring/BoxParts.h"
#include "snapshot/views/bring/model/LocalSnapshotViewModel.h"
#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/SecondClick.h"
#include "ui/controls/WrappingLabel.h"
#include "ui/feedback/Spinner.h"
#include "ui/forms/FormBindings.h"

#include <QPushButton>

using namespace DesignTokens;
using Mode = DestinationChoice::Mode;
using Phase = SnapshotRun::Phase;
using Stage = LocalSnapshotViewModel::Stage;

namespace {

/// Widgets with a stretch above and below them, in the middle of the sheet.
QVBoxLayout *makeCentredColumn(QWidget *screen)
{
    QVBoxLayout *outer = flushColumn(screen);
    outer->setContentsMargins(100, 0, 100, 0);
    QVBoxLayout *column = flushColumn();
    column->setSpacing(Metric::gap);
    outer->addStretch(2);
    outer->addLayout(column);
    outer->addStretch(3);
    return column;
}

Label *addCentredLabel(QVBoxLayout *column, const QString &text, const QFont &font, DynamicColor color)
{
    Label *label = new WrappingLabel(text, font, color);
    label->setAlignment(Qt::AlignHCenter);
    column->addWidget(label);
    return label;
}

Label *addHeadline(QVBoxLayout *column, QWidget *mark, const QString &text)
{
    column->addWidget(mark, 0, Qt::AlignHCenter);
    column->addSpacing(Metric::gap);
    return addCentredLabel(column, text, Font::system(16, QFont::DemiBold), Color::label);
}

QString titleOf(Phase phase, const DestinationChoice &choice)
{
    switch (phase) {
    case Phase::preparingSource: return "Preparing source";
    case Phase::preparingDestination:
        if (choice.mode == Mode::docker)
            return choice.isSupabaseSource ? "Starting Supabase runtime" : "Starting local PostgreSQL";
        return choice.mode == Mode::existing ? "Validating local database" : "Creating local database";
    case Phase::preparingSchema:
        return choice.mode == Mode::existing ? "Checking local schema" : "Preparing local schema";
    case Phase::copyingData: return "Copying data";
    case Phase::finalizing: break;
    }
    return "Finalizing snapshot";
}

QWidget *makePhaseRow(const LocalSnapshotViewModel &model, Phase phase, FormBindings *bindings)
{
    auto *done = new SymbolView("checkmark.circle.fill", Color::success);
    auto *current = new Spinner;
    auto *waiting = new SymbolView("circle", Color::quaternaryLabel);
    auto *title = new Label;
    auto *line = new QWidget;
    QHBoxLayout *row = flushRow(line);
    row->setSpacing(Metric::gap);
    for (QWidget *part : QWidgetList { done, current, waiting, title })
        row->addWidget(part);

    bindings->onRefresh([=, &model] {
        done->setVisible(phase < model.runPhase());
        current->setVisible(phase == model.runPhase());
        waiting->setVisible(phase > model.runPhase());
        title->setText(titleOf(phase, model.destination()));
        title->setColor(phase > model.runPhase() ? Color::secondaryLabel : Color::label);
    });
    return line;
}

QString kindOf(const Connection &destination)
{
    if (!destination.managedSnapshot)
        return "Existing local PostgreSQL";
    return destination.managedSnapshot->backend == ManagedSnapshotMetadata::Backend::docker ? "Docker"
                                                                                            : "Local PostgreSQL";
}

}

QWidget *makeProgressScreen(const LocalSnapshotViewModel &model)
{
    auto *screen = new QWidget;
    FormBindings *bindings = makeBindings(model, screen);
    QVBoxLayout *column = makeCentredColumn(screen);
    Label *title = addHeadline(column, new Spinner(32, Color::accent), {});
    Label *status = addCentredLabel(column, {}, Font::body(), Color::secondaryLabel);
    column->addSpacing(16);
    Label *patience = addCentredLabel(column,
                                      "Brindle is waiting for the current database operation to stop safely, rolling "
                                      "back and cleaning up local resources when needed.",
                                      Font::caption(), Color::secondaryLabel);
    auto *phases = new QWidget;
    flushColumn(phases)->setSpacing(12);
    for (int phase = 0; phase <= int(Phase::finalizing); ++phase)
        phases->layout()->addWidget(makePhaseRow(model, Phase(phase), bindings));
    column->addWidget(phases, 0, Qt::AlignHCenter);

    bindings->onRefresh([=, &model] {
        const bool isCancelling = model.stage() == Stage::cancelling;
        title->setText(isCancelling ? "Cancelling snapshot" : "Creating local snapshot");
        status->setText(model.runStatus().isEmpty() ? "Working…" : model.runStatus());
        patience->setVisible(isCancelling);
        phases->setVisible(!isCancelling);
    });
    bindings->refresh();
    return screen;
}

QWidget *makeCompletionScreen(LocalSnapshotViewModel &model)
{
    const auto &[destination, copied] = model.outcome().value();
    const auto [replaced, kept] = model.privacy().tally();
    auto *screen = new QWidget;
    QVBoxLayout *column = makeCentredColumn(screen);
    addHeadline(column, new SymbolView("checkmark.circle.fill", Color::success, 44), "Local snapshot ready");
    addCentredLabel(column, destination.name, Font::headline(), Color::label);
    addCentredLabel(column,
                    counted(copied.totalRows, "row") + " · " + counted(copied.tables.size(), "table") + " · "
                        + privacySummary(replaced, kept),
                    Font::body(), Color::secondaryLabel);
    addCentredLabel(column, model.destination().serverName() + " · " + kindOf(destination), Font::caption(),
                    Color::secondaryLabel);
    addCentredLabel(column, "Saved to your local connections.", Font::caption(), Color::tertiaryLabel);
    column->addSpacing(Metric::gap);
    auto *failure = new ErrorCallout(screen);
    column->addWidget(failure);
    column->addSpacing(4);

    QWidget *opening = makeSpinnerRow(new Label("Opening snapshot…", Font::body(), Color::secondaryLabel));
    opening->setFixedHeight(Metric::controlHeight);
    column->addWidget(opening, 0, Qt::AlignHCenter);
    auto *open = new QPushButton("Open Snapshot");
    ignoreSecondClick(open);
    QObject::connect(open, &QPushButton::clicked, &model, &LocalSnapshotViewModel::openDestination);
    column->addWidget(open, 0, Qt::AlignHCenter);
    Label *consequence = addCentredLabel(
        column, "Switch Brindle to this local database and open " + model.root().table.description() + '.',
        Font::caption(), Color::tertiaryLabel);

    FormBindings *bindings = makeBindings(model, screen);
    bindings->onRefresh([=, &model] {
        const bool isOpening = model.stage() != Stage::completed;
        failure->setError("Couldn't open the snapshot", model.errorMessage());
        opening->setVisible(isOpening);
        open->setVisible(!isOpening);
        open->setDefault(!isOpening);
        consequence->setVisible(!isOpening);
    });
    bindings->refresh();
    return screen;
}
