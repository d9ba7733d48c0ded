#include "drift/views/DriftHeroBanner.h"

#include "drift/views/DriftControls.h"
#include "drift/views/DriftTexts.h"
#include "platform/text/CountText.h"
#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/controls/CopyButton.h"
#include "ui/feedback/Spinner.h"

#include <QBoxLayout>

using namespace DesignTokens;

static constexpr int iconSize = 32;

static QStringList notesOf(const DriftViewState &state)
{
    QStringList notes = state.result ? state.result->notes : QStringList();
    for (QString &note : notes)
        note = excerpt(note, 400, 1);
    if (const auto &output = state.fruitlessFixOutput; output && state.result) {
        notes << "The command ran without an error, but differences remain."
                + (output->isEmpty() ? "" : " It said:\n" + excerpt(*output, 500, 6));
    }
    return notes;
}

DriftHeroBanner::DriftHeroBanner()
    : m_headline(new QHBoxLayout),
      m_icon(new QWidget),
      m_title(new Label({}, Font::title())),
      m_subtitle(new ElidedLabel({}, Font::body(), Color::secondaryLabel)),
      m_fix(new FixControl(FixControl::Scope::project)),
      m_copyCommand(new CopyButton("Copy migration command", [this] { return m_command; })),
      m_notes(makeDriftNote({})),
      m_message(new DriftMessageBox(this)),
      m_disclosure(new CommandDisclosure)
{
    auto *retry = new QPushButton("Retry");
    m_retry = retry;
    connect(retry, &QPushButton::clicked, this, &DriftHeroBanner::refreshRequested);
    connect(m_fix, &FixControl::clicked, this, &DriftHeroBanner::fixAllRequested);
    m_title->setMinimumWidth(1);

    auto *texts = new QVBoxLayout;
    texts->setSpacing(4);
    texts->addWidget(m_title);
    texts->addWidget(m_subtitle);
    m_headline->setSpacing(16);
    m_headline->addWidget(m_icon);
    m_headline->addLayout(texts, 1);
    for (QWidget *control : QWidgetList { m_fix, m_copyCommand, m_retry })
        m_headline->addWidget(control);

    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(20, 20, 20, 20);
    column->setSpacing(12);
    column->addLayout(m_headline);
    column->addWidget(m_notes);
    column->addWidget(m_message);
    column->addWidget(m_disclosure);
    setRadius(Metric::panelRadius);
}

void DriftHeroBanner::setState(const DriftViewState &state)
{
    showHeadline(state);
    const bool hasDrift = state.result && !state.result->items.isEmpty();
    const bool hasError = state.error && !state.isChecking;
    const DriftCommand command = hasDrift ? state.result->resolveCommand : DriftCommand();
    m_command = command.text;
    m_fix->setPhase(state.fixAllState.phase);
    m_fix->setVisible(hasDrift && !command.isForCopying);
    m_copyCommand->setVisible(hasDrift && command.isForCopying);
    m_retry->setVisible(hasError);
    m_message->setMessage(hasError ? *state.error : hasDrift ? state.fixAllState.failure() : QString());
    m_notes->setText(notesOf(state).join("\n\n"));
    m_notes->setVisible(!m_notes->text().isEmpty());
    m_disclosure->setCommand(m_command);
    m_disclosure->setVisible(hasDrift);
}

void DriftHeroBanner::showHeadline(const DriftViewState &state)
{
    const auto tinted = [this](const QString &symbolName, DynamicColor color) {
        setColors(color.withAlpha(0.06), color.withAlpha(0.2));
        return new SymbolView(symbolName, color, iconSize);
    };
    setColors(Color::clear, Color::clear);
    if (!state.result && state.isChecking)
        return setHeadline(new Spinner(24), "Checking for drift…", "Comparing your project with your database");
    if (state.error)
        return setHeadline(tinted("xmark.octagon.fill", Color::systemRed), "Drift check unavailable", {});
    if (!state.result)
        return setHeadline(new QWidget, {}, {}); // DriftContentView then shows an empty page

    const qsizetype drifted = state.result->driftedTables().size();
    const qsizetype inSync = std::max<qsizetype>(0, state.result->totalDBTables - drifted);
    const QString ofPackages = state.result->packagesText();
    const auto withPackages
        = [&](const QString &text) { return text + (ofPackages.isEmpty() ? "" : ", ") + ofPackages; };
    if (drifted > 0) {
        return setHeadline(
            tinted("exclamationmark.triangle.fill", Color::systemOrange),
            QString("%1 %2 match your database").arg(drifted).arg(drifted == 1 ? "table doesn't" : "tables don't"),
            withPackages(QString("%1 %2 in sync").arg(inSync).arg(inSync == 1 ? "table is" : "tables are")),
            withPackages(QString("Drift status: %1 tables out of sync, %2 in sync").arg(drifted).arg(inSync)));
    }
    const QString orm = " · " + state.result->ormName;
    if (inSync == 0) {
        const QString reason = withPackages("Your database has none of the tables in your code");
        return setHeadline(new SymbolView("questionmark.circle", Color::secondaryLabel, iconSize),
                           "Nothing was compared", reason + orm, "Drift status: nothing was compared. " + reason);
    }
    setHeadline(tinted("checkmark.seal.fill", Color::systemGreen),
                ofPackages.isEmpty() ? "Everything matches"
                                     : counted(inSync, "table") + (inSync == 1 ? " matches" : " match"),
                (ofPackages.isEmpty() ? QString("%1 tables checked").arg(inSync) : ofPackages) + orm,
                withPackages(QString("Drift status: all %1 tables are in sync").arg(inSync)));
}

void DriftHeroBanner::setHeadline(QWidget *icon, const QString &title, const QString &subtitle, const QString &spoken)
{
    delete std::exchange(m_icon, icon);
    m_headline->insertWidget(0, icon);
    m_title->setText(title);
    m_subtitle->setText(subtitle);
    m_subtitle->setVisible(!subtitle.isEmpty());
    setAccessibleName(spoken);
}
