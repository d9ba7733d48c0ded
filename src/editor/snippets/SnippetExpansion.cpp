#include "editor/snippets/SnippetExpansion.h"

#include <QRegularExpression>

QStringList snippetVariables(const Snippet &snippet)
{
    static const QRegularExpression variable(R"(\$\{(\w+)\})", QRegularExpression::UseUnicodePropertiesOption);
    QStringList names;
    for (const QRegularExpressionMatch &match : variable.globalMatch(snippet.sql)) {
        if (const QString name = match.captured(1); name != "date" && name != "cursor" && !names.contains(name))
            names << name;
    }
    return names;
}

Snippet::Expansion expandSnippet(Snippet snippet, const QHash<QString, SnippetValue> &values)
{
    for (const auto &[variable, value] : values.asKeyValueRange()) {
        for (const char quote : { '\'', '"', '`' }) {
            const QString quoted = quote + QString("%1") + quote;
            const QString name = QString(value.name).replace(quote, QString(2, quote));
            snippet.sql.replace(quoted.arg("${" + variable + '}'), quoted.arg(name));
        }
    }
    const QString prefix = values.value("schema").sql + '.';
    if (const QString table = values.value("table").sql; table.startsWith(prefix))
        snippet.sql.replace("${schema}.${table}", table);
    if (values.contains("column"))
        snippet.sql.replace("${column}", values.value("column").sql);
    return snippet.expand(values.value("table").sql, values.value("schema").sql, values.value("database").sql);
}
