#pragma once

class CompletionList;
class CompletionNames;
struct Excerpt;

/// Offers tables, columns, schemas and keywords for the word before the caret.
class SQLAutoCompleteController {
public:
    SQLAutoCompleteController(CompletionList &list, const CompletionNames &names) : m_list(list), m_names(names) { }

    /// False when it knows nothing that begins with the word. A word that is complete gets no list.
    bool textDidChange(const Excerpt &excerpt);

private:
    CompletionList &m_list;
    const CompletionNames &m_names;
};
