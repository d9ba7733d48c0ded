#pragma once

#include <QString>
#include <map>

/// What the rows of a result were made from, where a table cannot show all of it. Any thread may read it.
class RowSource {
public:
    virtual ~RowSource() = default;

    /// The whole row as one JSON value on one line, in UTF-8.
    virtual std::string json(qsizetype row) const = 0;
    /// By column, the whole text of each cell that the table cuts short.
    virtual std::map<int, QString> wholeTexts(qsizetype row) const = 0;
};
