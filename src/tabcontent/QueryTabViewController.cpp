#include "tabcontent/QueryTabViewController.h"

#include "editor/QueryEditorViewController.h"
#include "tabcontent/ResultsContainerVC.h"
#include "ui/Commands.h"

#include <QBoxLayout>
#include <QSplitter>

using namespace std::chrono_literals;

/// Reading a long text is too slow for every key. With the delay of tabs.json this stays below a second.
static constexpr auto saveDelay = 120ms;
static constexpr int smallestPane = 100;

QueryTabViewController::QueryTabViewController(const TabModel &tab, TabsCoordinator &tabs,
                                               ConnectionManager &connections, EditorLanguage language)
    : TabViewController(tab, tabs),
      m_connections(connections),
      m_editor(new QueryEditorViewController(language)),
      m_results(new ResultsContainerVC),
      m_split(new QSplitter(Qt::Vertical))
{
    for (QWidget *pane : QWidgetList { m_editor, m_results }) {
        pane->setMinimumHeight(smallestPane);
        m_split->addWidget(pane);
    }
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(m_split, 1);
    setFocusProxy(m_editor);

    m_saveTimer.setInterval(saveDelay);
    connect(&m_saveTimer, &QTimer::timeout, this, &QueryTabViewController::saveText);
    connect(m_editor, &QueryEditorViewController::textChanged, this, [this] {
        if (!m_saveTimer.isActive())
            m_saveTimer.start();
        promoteFromPreview();
    });
    connect(m_editor, &QueryEditorViewController::executeRequested, this, &QueryTabViewController::run);

    handleCommand(this, Command::executeQuery, [this] { m_editor->executeQuery(); });
    handleCommand(this, Command::executeSelection, [this] { m_editor->executeSelection(); });
    handleCommand(this, Command::explain, [this] { explain(false); });
    handleCommand(this, Command::explainAnalyze, [this] { explain(true); });
    handleCommand(this, Command::formatQuery, [this] { formatQuery(); });
}

void QueryTabViewController::didAppear()
{
    // Sizes that exceed the room count as shares: 40 % for the editor, also before the tab has been laid out.
    m_split->setSizes({ 40'000, 60'000 });
}

void QueryTabViewController::stopExecution()
{
    std::exchange(m_stop, {}).request_stop();
    m_requestsInFlight = 0;
    setExecuting(false);
}

void QueryTabViewController::formatQuery() { m_editor->formatQuery(); }

std::stop_token QueryTabViewController::beginExecution()
{
    ++m_requestsInFlight;
    m_results->showRunning();
    setExecuting(true);
    return m_stop.get_token();
}

void QueryTabViewController::endExecution(const std::stop_token &stop)
{
    if (!stop.stop_requested())
        setExecuting(--m_requestsInFlight > 0);
    notifications().post(brindleAvailableCommandsChanged);
}

void QueryTabViewController::saveText()
{
    m_saveTimer.stop();
    savePayload(makePayload(m_editor->text(), m_editor->caret()));
}

void QueryTabViewController::hideEvent(QHideEvent *)
{
    // A switch of connection or the end of the program may follow before the timer does.
    if (m_saveTimer.isActive())
        saveText();
}
