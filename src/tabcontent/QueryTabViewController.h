#pragma once

#include "connections/ConnectionManager.h"
#include "editor/EditorLanguage.h"
#include "inspectors/CellInspector.h"
#include "model/engine/UserRun.h"
#include "tabcontent/frame/TabViewController.h"
#include "ui/Commands.h"

class QSplitter;
class QueryEditorViewController;
class ResultsContainerVC;

/// An editor above a results area. It keeps the typed text saved, answers the query commands wherever the focus is,
/// and knows what is in flight. What running means is up to the subclass, which also restores the text; a footer
/// goes into `layout()`.
class QueryTabViewController : public TabViewController {
    Q_OBJECT
public:
    QueryEditorViewController &editor() const { return *m_editor; }

    void didAppear() override;
    void stopExecution() override;
    QList<Question> closeQuestions() const override;

protected:
    QueryTabViewController(const TabModel &tab, TabsCoordinator &tabs, ConnectionManager &connections,
                           EditorLanguage language);

    /// The selection, or else the whole text; never blank.
    virtual void run(const QString &text) = 0;
    virtual void explain(bool analyze) = 0;
    virtual void formatQuery();
    /// Whether a command that leads to `run` or `explain` is available.
    virtual bool accepts(Command command) const;
    virtual TabPayload makePayload(const QString &text, int caret, bool hasRun) const = 0;

    ResultsContainerVC &results() const { return *m_results; }
    ConnectionManager &connections() const { return m_connections; }
    /// Null unless this tab's own connection is the one that is open.
    template <typename Engine> std::shared_ptr<Engine> engine() const
    {
        return m_connections.engineOf<Engine>(connectionId());
    }

    /// Whatever is run or explained goes through it.
    UserRun &userRun() { return m_run; }
    virtual void showProgress();
    /// Nothing when there is nothing to say.
    void showRefusal(const QString &message);
    /// Whether the editor shows what it does now, when a run is pressed.
    StillSo whileTextIsSame() const;
    /// For an outcome: empty if it is plain to see of what.
    static QString nameOf(const QString &run, const StillSo &isTextSame);
    /// The tab closes unasked for as long as it holds just this text.
    void noteRun(const QString &text);

    /// Counts as no edit. A caret outside the text goes to its nearer end.
    void restoreText(const QString &text, qint64 caret, bool hasRun);
    /// Typing leads here by itself.
    void saveText();

    QString connectionName() const override;
    void hideEvent(QHideEvent *event) override;

private:
    void noteUnsavedChange();
    void saveTextIfChanged();

    ConnectionManager &m_connections;
    QueryEditorViewController *m_editor;
    ResultsContainerVC *m_results;
    QSplitter *m_split;
    CellInspector m_cellInspector { JSONInspectorSurface::sqlTab };
    bool m_hasUnsavedText = false;
    QString m_lastRun;
    UserRun m_run;
};
