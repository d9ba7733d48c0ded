#pragma once

#include "model/DatabaseType.h"

#include <QStringList>

/// The texts of the user's queries that no model is told. A mark stands for each of them: "hidden_text_1". What the model
/// makes of the query holds the marks too, and they go where it goes on; only the user sees their own texts again.
class HiddenTexts {
public:
    /// The whole query as a model may read it: without its secrets, and where it may hold one that nothing tells from the
    /// other texts, without any. A text that was hidden once stays so.
    QString hideIn(const QString &query, DatabaseType dialect);

    /// An answer for the user. A mark stays where a secret belongs, and where the model has made something of it that the
    /// text does not fit into.
    QString putBackIn(const QString &markdown, DatabaseType dialect) const;
    QString putBackInQuery(const QString &query, DatabaseType dialect) const;

    /// Whether a mark is part of the text, or what a model has made of one.
    static bool areIn(QStringView text);

private:
    QString markFor(const QString &text);
    /// Empty for a secret, and for a mark that the model has made up.
    QString textOf(QStringView number) const;

    /// As they stand in the query, with their quotes. Secrets are not kept.
    QStringList m_texts;
};
