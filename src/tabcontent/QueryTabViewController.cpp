#include "tabcontent/QueryTabViewController.h"

#include "editor/QueryEditorViewController.h"
#include "grid/DataGridViewController.h"
#include "platform/text/Characters.h"
#include "tabcontent/results/ResultsContainerVC.h"
#include "tabs/TabsCoordinator.h"
#include "ui/Layouts.h"

#include <QBoxLayout>
#include <QSplitter>

static constexpr int smallestPane = 100;

QueryTabViewController::QueryTabViewController(const TabModel &tab, TabsCoordinator &tabs,
                                               ConnectionManager &connections, EditorLanguage language)
    : TabViewController(tab, tabs),
      m_connections(connections),
      m_editor(new QueryEditorViewController(language, tab.document)),
      m_results(new ResultsContainerVC),
      m_split(new QSplitter(Qt::Vertical))
{
    for (QWidget *pane : QWidgetList { m_editor, m_results }) {
        pane->setMinimumHeight(smallestPane);
        m_split->addWidget(pane);
    }
    auto *column = flushColumn(this);
    column->addWidget(m_split, 1);
    setFocusProxy(m_editor);

    // Reading a long text is too slow for every key, so it stays in the editor until the tabs are saved.
    connect(&tabs, &TabsCoordinator::payloadsWanted, this, &QueryTabViewController::saveTextIfChanged);
    connect(m_editor, &QueryEditorViewController::textChanged, this, [this] {
        noteUnsavedChange();
        promoteFromPreview();
    });
    connect(m_editor, &QueryEditorViewController::executeRequested, this, &QueryTabViewController::run);
    connect(&m_run, &UserRun::phaseChanged, this, &QueryTabViewController::showProgress);

    const auto offer = [this](Command command, std::function<void()> handler) {
        handleCommand(this, command, std::move(handler), [this, command] { return accepts(command); });
    };
    offer(Command::executeQuery, [this] { m_editor->executeQuery(); });
    offer(Command::executeSelection, [this] { m_editor->executeSelection(); });
    offer(Command::explain, [this] { explain(false); });
    offer(Command::explainAnalyze, [this] { explain(true); });
    handleCommand(this, Command::formatQuery, [this] { formatQuery(); });

    DataGridViewController *grid = &results().dataGrid();
    grid->onCellInspect = [this, grid](qsizetype row, int column) {
        return m_cellInspector.inspect(*grid->queryResult(), { row, column }, grid, grid->cellRect(row, column));
    };
}

void QueryTabViewController::didAppear()
{
    // Sizes that exceed the room count as shares: 40 % for the editor, also before the tab has been laid out.
    m_split->setSizes({ 40'000, 60'000 });
}

void QueryTabViewController::stopExecution() { m_run.stop(); }

QList<Question> QueryTabViewController::closeQuestions() const
{
    const QString text = m_editor->text().trimmed();
    if (text.isEmpty() || text == m_lastRun)
        return {};
    return { { "Discard the text of this tab?", "It is not what last ran here, and is lost when the tab closes.",
               "Discard", text } };
}

StillSo QueryTabViewController::whileTextIsSame() const
{
    return whileSame([this] { return m_editor->text(); });
}

QString QueryTabViewController::connectionName() const
{
    return m_connections.connection(connectionId()).value_or(Connection()).name;
}

void QueryTabViewController::formatQuery() { m_editor->formatQuery(); }

bool QueryTabViewController::accepts(Command command) const
{
    return command != Command::executeSelection || !m_editor->selectedText().isEmpty();
}

void QueryTabViewController::showProgress()
{
    if (m_run.isRunning())
        m_results->showRunning(m_run.delay());
    else
        m_results->endRunning();
    setExecuting(m_run.isRunning());
}

void QueryTabViewController::showRefusal(const QString &message)
{
    if (!message.isEmpty())
        m_results->showRefusal(message);
}

QString QueryTabViewController::nameOf(const QString &run, const StillSo &isTextSame)
{
    return isTextSame() ? QString() : "“" + beginningOf(run) + "”";
}

void QueryTabViewController::noteRun(const QString &text)
{
    m_lastRun = text.trimmed();
    noteUnsavedChange();
}

void QueryTabViewController::restoreText(const QString &text, qint64 caret, bool hasRun)
{
    if (hasRun)
        m_lastRun = text.trimmed();
    m_editor->replaceText(text, int(std::clamp<qint64>(caret, 0, text.size())));
}

void QueryTabViewController::saveText()
{
    m_hasUnsavedText = false;
    const QString text = m_editor->text();
    const bool hasRun = !m_lastRun.isEmpty() && QStringView(text).trimmed() == m_lastRun;
    savePayload(makePayload(text, m_editor->caret(), hasRun));
    tabs().keepDocument(tabId(), m_editor->document());
}

void QueryTabViewController::noteUnsavedChange()
{
    m_hasUnsavedText = true;
    tabs().announcePayloadChange();
}

void QueryTabViewController::saveTextIfChanged()
{
    if (m_hasUnsavedText)
        saveText();
}

// After a switch of connection this tab is gone before the next save.
void QueryTabViewController::hideEvent(QHideEvent *) { saveTextIfChanged(); }
