#pragma once

#include "model/store/Snippet.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/LatestRequest.h"

#include <QStringListModel>
#include <QWidget>

class Label;
class PassiveListView;
class QLineEdit;
class SnippetEditorView;

/// The panel in which snippets are searched, chosen, written and deleted. It has a fixed size and takes the focus when
/// it is shown. Its host puts it into a KeyablePanel, which it closes on either signal.
class SnippetPickerView final : public QWidget {
    Q_OBJECT
public:
    explicit SnippetPickerView(QWidget *parent = nullptr);

signals:
    void selected(const Snippet &snippet);
    void dismissed();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    QWidget *makeSearchBar();
    bool pressKey(const QKeyEvent &key);
    void selectRow(int row);
    void choose(const QModelIndex &index);
    void showMenu(const QModelIndex &index, const QPoint &place);
    void edit(const std::optional<Snippet> &snippet);

    QCoro::Task<> loadSnippets();
    QCoro::Task<> saveSnippet(Snippet snippet, SnippetEditorView *sheet);
    QCoro::Task<> deleteSnippet(Snippet snippet);

    QList<Snippet> m_snippets;
    QStringListModel m_names;
    QLineEdit *m_search;
    PassiveListView *m_list;
    Label *m_emptyNote;
    LatestRequest m_loadRequest;
    bool m_isLoading = false;
    /// Return was pressed while it was.
    bool m_choosesWhenLoaded = false;
};
