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

Snippet::Expansion expandSnippet(Snippet snippet, const QHash<QString, QString> &values)
{
    if (values.contains("column"))
        snippet.sql.replace("${column}", values.value("column"));
    return snippet.expand(values.value("table"), values.value("schema"), values.value("database"));
}
