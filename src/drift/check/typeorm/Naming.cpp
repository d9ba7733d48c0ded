#include "drift/check/typeorm/Naming.h"

#include "drift/check/source/ConfigOption.h"
#include "drift/check/source/Identifiers.h"
#include "drift/check/source/SourceCode.h"

#include <QDir>

namespace typeorm {

Naming Naming::of(const ORMProject &project)
{
    const QString path = QDir(project.root).filePath(project.configPath);
    if (!QFileInfo(path).isFile())
        return {};
    const SourceCode code = SourceCode::read(path, SourceLanguage::typeScript);
    const auto option = [&code](QStringView name) { return configOption(code.tokens(), name); };
    Naming naming;
    naming.isSnakeCase = startsWith(option(u"namingStrategy"), { u"new", u"SnakeNamingStrategy", u"(" });
    if (!naming.isSnakeCase && !option(u"namingStrategy").empty())
        naming.unknownRule = "the namingStrategy";

    if (const SourceTokens prefix = option(u"entityPrefix"); !prefix.empty()) {
        naming.tablePrefix = stringValue(prefix).value_or("");
        if (!stringValue(prefix))
            naming.unknownRule = "the entityPrefix";
    }
    if (const SourceTokens schema = option(u"schema");
        project.databaseType == DatabaseType::postgresql && !schema.empty()) {
        naming.schema = stringValue(schema).value_or("");
        if (!stringValue(schema))
            naming.unknownRule = "the schema";
    }
    if (!naming.unknownRule.isEmpty())
        naming.unknownRule += " in " + path.section('/', -1);
    return naming;
}

QString Naming::column(const QString &property) const { return isSnakeCase ? snakeCased(property) : property; }

QString Naming::joinColumn(const QString &words) const { return isSnakeCase ? snakeCased(words) : camelCased(words); }

}
