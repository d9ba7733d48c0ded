#pragma once

#include "notebooks/NotebookKeys.h"
#include "notebooks/NotebookSession.h"
#include "notebooks/document/NotebookDocument.h"
#include "platform/waiting/StillSo.h"

#include <QWidget>

class CellColumn;
class CellCompletions;
class CellRunner;
class DatabaseBar;
class NotebookCellView;

/// The notebook editor. Its document is always current; keeping that on the disk is up to its host.
class NotebookViewController final : public QWidget {
    Q_OBJECT
public:
    /// Without a document it begins a new one, with one cell for the connection's language.
    NotebookViewController(std::optional<NotebookDocument> document, NotebookSession session,
                           QWidget *parent = nullptr);
    ~NotebookViewController() override;

    const NotebookDocument &document() const { return m_document; }

    /// As a cell of its own after the current one, which it replaces if nothing was done with that yet.
    void insertQuery(const QString &source);

    /// The current cell is the one that has the keyboard, or had it last.
    bool isAtQuery() const;
    void runCurrentCell();
    void stopAllCells();

signals:
    void textEdited();
    /// In any other way: cells, results, charts, the database.
    void documentChanged();
    /// Whether any cell runs.
    void runningChanged(bool isRunning);
    /// As by the `CellRunner`.
    void queryRan(const QString &query, const std::optional<QString> &error);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;

private:
    NotebookCellView *makeCellView(const QString &cellId);
    void showStateOf(const QString &cellId);
    /// Does nothing when the cell is gone.
    void changeCell(const QString &cellId, const std::function<void(NotebookCell &)> &change);
    void updateSource(const QString &cellId, const QString &source);
    void setDatabase(const QString &database);
    void noteConnection(const std::optional<QString> &database);

    CellType defaultCellType() const;
    QString addCell(CellType type, qsizetype index);
    void insertCell(CellType type, qsizetype index);
    void showInsertMenu(const std::optional<QString> &afterCellId, QWidget *button);
    void moveCell(qsizetype index, int distance);
    QCoro::Task<> deleteCell(QString cellId);
    void showNewOrder(const QString &cellToFocus);
    void runCell(const QString &cellId);
    /// Also until the cell is gone.
    StillSo whileSourceIsSame(const QString &cellId) const;

    void focusCell(const QString &cellId);
    void followKeyboard(QWidget *focus);
    void markFocused(const QString &cellId);
    void pressKey(NotebookKey key);

    NotebookSession m_session;
    NotebookDocument m_document;
    CellRunner *m_runner;
    CellCompletions *m_completions;
    DatabaseBar *m_databaseBar;
    CellColumn *m_column;
    QString m_focusedCellId;
};
