#pragma once

#include "model/DatabaseType.h"
#include "model/SchemaInfo.h"

#include <QHash>
#include <QStringList>

/// The texts of the user's queries that no model is told. A mark stands for each: 'hidden_text_1'. What the model makes of
/// the query holds the marks too, and they go where it goes on; only the user sees their own texts again.
class HiddenTexts {
public:
    /// The whole query as a model may read it. Where it may hold a secret, any of its texts may be that one, and only the
    /// names stay. A text that was hidden once stays so.
    QString hideIn(const QString &query, DatabaseType dialect, const SchemaInfo &schema = {});
    /// With the marks of the query in place of what a server quotes of it.
    QString hideInError(QString message, const QString &toldQuery) const;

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
    QHash<QString, qsizetype> m_numbers;
};
