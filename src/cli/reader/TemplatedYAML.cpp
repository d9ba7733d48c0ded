#include "cli/Address.h"
#include "cli/ProjectFolder.h"
#include "cli/reader/Scope.h"
#include "cli/reader/Scripts.h"

#include <QRegularExpression>
#include <yaml-cpp/yaml.h>

namespace reader {

namespace {

/// Aliases can make a small file stand for an endless one.
constexpr int mostNodes = 100'000;
constexpr int deepestNode = 20;

class TemplatedYAML {
public:
    TemplatedYAML(const ProjectFolder &folder, const QString &file)
        : m_reading(folder, Language::ruby),
          m_scope(m_reading, file)
    {
    }

    Value read(QString source)
    {
        static const QRegularExpression comment(R"(^[ \t]*#.*|<%#.*?%>)", QRegularExpression::MultilineOption);
        static const QRegularExpression insertion("<%=(*COMMIT)(.*?)-?%>",
                                                  QRegularExpression::DotMatchesEverythingOption);
        source.remove(comment);

        QString marked;
        qsizetype end = 0;
        for (const auto &match : insertion.globalMatch(source)) {
            marked += source.mid(end, match.capturedStart() - end) + mark + QString::number(m_insertions.size()) + mark;
            m_insertions.append(m_scope.evaluate(tokenize(match.captured(1), Language::ruby)));
            end = match.capturedEnd();
        }
        return valueOf(YAML::Load(withoutStatements(marked + source.mid(end)).toStdString()), 0);
    }

private:
    static constexpr QChar mark { 0xE000 };

    /// Drops the sections that hold a statement, and those that lie between an `if` or a `do` and its `end`.
    static QString withoutStatements(const QString &source)
    {
        static const QRegularExpression sectionStart(R"(\n(?=[\w"'-]+:))");
        static const QRegularExpression opening(R"(<%-?\s*(if|unless|case|begin)\b|\bdo\s*(\|[^|\n]*\|\s*)?-?%>)");
        static const QRegularExpression closing(R"(<%-?\s*end\b)");
        QStringList kept;
        qsizetype openBlocks = 0;
        for (const QString &section : source.split(sectionStart)) {
            if (section.contains("<%"))
                openBlocks += section.count(opening) - section.count(closing);
            else if (openBlocks <= 0)
                kept.append(section);
        }
        return kept.join('\n');
    }

    Value valueOf(const YAML::Node &node, int depth)
    {
        if (++m_nodeCount > mostNodes || depth > deepestNode || node.IsSequence())
            return {};
        if (node.IsScalar())
            return filledIn(QString::fromStdString(node.Scalar()));
        if (!node.IsMap())
            return Value::none();

        const Value object = Value::object();
        // The library leaves "<<" to us. A map's own keys win over the merged ones, and the first of those over the rest.
        for (const auto &entry : node) {
            const YAML::Node &merged = entry.second;
            if (entry.first.Scalar() != "<<")
                continue;
            if (!merged.IsSequence())
                object.merge(valueOf(merged, depth + 1));
            for (size_t index = merged.IsSequence() ? merged.size() : 0; index > 0; --index)
                object.merge(valueOf(merged[index - 1], depth + 1));
        }
        for (const auto &entry : node) {
            const QString key = QString::fromStdString(entry.first.Scalar());
            if (key == "<<")
                continue;
            const Value value = valueOf(entry.second, depth + 1);
            object.set(key, value);
            if (value.members && object[firstMapKey].isNone())
                object.set(firstMapKey, value);
        }
        return object;
    }

    Value filledIn(const QString &scalar) const
    {
        const QStringList parts = scalar.split(mark);
        Value result = Value::ofText({});
        for (qsizetype index = 0; index < parts.size(); ++index) {
            const Value part = index % 2 ? m_insertions.value(parts[index].toInt()) : Value::ofText(parts[index]);
            if (!part.isTextOrNumber() && !part.isNone())
                return { .problem = part.problem };
            result.text += part.text;
            result.problem += part.problem;
        }
        return result.text.isEmpty() ? Value::none(result.problem) : Value::ofText(result.text);
    }

    Reading m_reading;
    Scope m_scope;
    QList<Value> m_insertions;
    int m_nodeCount = 0;
};

}

Value templatedYAML(const ProjectFolder &folder, const QString &file)
{
    try {
        return TemplatedYAML(folder, file).read(folder.read(file));
    } catch (const YAML::Exception &) {
        throw CannotTell(file + " cannot be read as YAML");
    }
}

}
