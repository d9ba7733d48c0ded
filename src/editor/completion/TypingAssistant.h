#pragma once

#include "editor/EditorLanguage.h"
#include "editor/completion/CompletionList.h"
#include "editor/completion/MongoAutoCompleteController.h"
#include "editor/completion/SQLAutoCompleteController.h"
#include "editor/completion/CompletionNames.h"
#include "editor/completion/SnippetAutoCompleteController.h"
#include "editor/text/ExcerptReader.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/LatestRequest.h"

class QueryTextView;

/// All that a text view does beyond taking keys as they come: completion, snippets, keywords in upper case. It decides
/// who gets a key and who gets the list, and keeps everyone out of literals, quoted names and comments.
class TypingAssistant final : public QObject {
    Q_OBJECT
public:
    /// Lives as long as the view.
    TypingAssistant(QueryTextView *view, EditorLanguage language);

    void setSchema(CompletionNames names);
    void dismissList() { m_list.dismiss(); }

    SnippetAutoCompleteController &snippets() { return m_snippets; }
    MongoAutoCompleteController &mongo() { return m_mongo; }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    /// True when the key is used up.
    bool pressKey(const QKeyEvent &key);
    bool meansLineBreak(const QKeyEvent &key);
    void upperCaseEndedKeyword();
    void offerCompletions();
    QCoro::Task<> loadSnippets();

    QueryTextView *m_view;
    EditorLanguage m_language;
    CompletionNames m_names;
    ExcerptReader m_reader;
    CompletionList m_list;
    SQLAutoCompleteController m_sql { m_list, m_names };
    MongoAutoCompleteController m_mongo { m_list };
    SnippetAutoCompleteController m_snippets;
    LatestRequest m_snippetRequest;
};
