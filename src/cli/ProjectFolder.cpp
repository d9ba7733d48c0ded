#include "cli/ProjectFolder.h"

#include "platform/files/Files.h"

#include <QDir>
#include <QRegularExpression>

static constexpr qint64 largestFile = 2 << 20;
static constexpr int mostExpansions = 100;

ProjectFolder::ProjectFolder(const QString &path, QProcessEnvironment environment)
    : m_path(QDir::cleanPath(QDir(path).absolutePath())),
      m_environment(std::move(environment))
{
    loadVariables({ ".env", ".env.local", ".env.development.local", ".env.development", "prisma/.env" });
}

QString ProjectFolder::absolutePath(const QString &file) const { return QDir::cleanPath(QDir(m_path).filePath(file)); }

QString ProjectFolder::relativePath(const QString &file) const
{
    return QDir(m_path).relativeFilePath(absolutePath(file));
}

std::optional<QString> ProjectFolder::firstFile(const QStringList &names) const
{
    static const QStringList scriptEndings { "ts", "js", "mts", "mjs", "cts", "cjs", "json" };
    for (const QString &name : names) {
        for (const QString &ending : name.endsWith(".*") ? scriptEndings : QStringList { QString() }) {
            const QString file = ending.isEmpty() ? name : name.chopped(1) + ending;
            if (QFileInfo(absolutePath(file)).isFile())
                return file;
        }
    }
    return std::nullopt;
}

QString ProjectFolder::read(const QString &name) const
{
    try {
        const QByteArray text = readProjectFile(absolutePath(name), largestFile).value_or("");
        return QString::fromUtf8(text).replace("\r\n", "\n").remove(QChar::ByteOrderMark);
    } catch (const FileError &) {
        return {};
    }
}

std::optional<QString> ProjectFolder::variable(const QString &name) const
{
    int stepsLeft = mostExpansions;
    return expand(name, {}, stepsLeft);
}

QHash<QString, QString> ProjectFolder::variablesIn(const QString &file) const
{
    ProjectFolder withThatFile = *this;
    withThatFile.loadVariables({ file });
    QHash<QString, QString> variables;
    for (const auto &[name, definition] : std::as_const(withThatFile.m_definitions).asKeyValueRange()) {
        int stepsLeft = mostExpansions;
        variables[name] = definition.mayNameOthers ? withThatFile.expandReferences(definition.text, { name }, stepsLeft)
                                                   : definition.text;
    }
    return variables;
}

QStringList ProjectFolder::variableFiles() const
{
    static const QRegularExpression sample("example|sample|template|dist");
    QStringList files = QDir(m_path).entryList({ ".env", ".env.*", "*.env" }, QDir::Files | QDir::Hidden);
    files.removeIf([](const QString &file) { return file.contains(sample); });
    return files;
}

void ProjectFolder::orderVariablesAsRails()
{
    loadVariables({ ".env.development.local", ".env.local", ".env.development", ".env" });
}

void ProjectFolder::chooseVariablesAsLaravel()
{
    if (const QString file = ".env." + m_environment.value("APP_ENV"); firstFile({ file }))
        loadVariables({ file });
}

void ProjectFolder::loadVariables(const QStringList &files)
{
    static const QRegularExpression line(
        R"re(^[ \t]*(?:export[ \t]+)?([\w.]+)[ \t]*=[ \t]*(?:'([^']*+)'|"((?:[^"\\]++|\\.)*+)"|(.*?)(?:(?<=[ \t])#.*)?$))re",
        QRegularExpression::MultilineOption);
    static const QRegularExpression escape(R"(\\(["\\]))");
    m_definitions.clear();
    for (auto file = files.rbegin(); file != files.rend(); ++file) {
        for (const auto &match : line.globalMatch(read(*file))) {
            const QString text
                = match.captured(2) + match.captured(3).replace(escape, "\\1") + match.captured(4).trimmed();
            m_definitions[match.captured(1)] = { text, !match.hasCaptured(2) };
        }
    }
}

std::optional<QString> ProjectFolder::expand(const QString &name, QStringList inProgress, int &stepsLeft) const
{
    if (m_environment.contains(name))
        return m_environment.value(name);
    if (!m_definitions.contains(name) || inProgress.contains(name) || --stepsLeft < 0)
        return std::nullopt;
    const auto [text, mayNameOthers] = m_definitions[name];
    if (!mayNameOthers)
        return text;
    inProgress.append(name);
    return expandReferences(text, inProgress, stepsLeft);
}

QString ProjectFolder::expandReferences(const QString &text, const QStringList &inProgress, int &stepsLeft) const
{
    static const QRegularExpression reference(R"(\\\$|\$\{(\w+)(?::?-((?:[^{}]++|\{[^{}]*+\})*+))?\}|\$(\w+))");
    QString result;
    qsizetype end = 0;
    for (const auto &match : reference.globalMatch(text)) {
        result += text.mid(end, match.capturedStart() - end);
        end = match.capturedEnd();
        const auto value = expand(match.captured(1) + match.captured(3), inProgress, stepsLeft);
        if (match.hasCaptured(1))
            result += value && !value->isEmpty() ? *value : expandReferences(match.captured(2), inProgress, stepsLeft);
        else // a "$" that names nothing is a part of a password
            result += match.hasCaptured(3) ? value.value_or(match.captured()) : "$";
    }
    return result + text.mid(end);
}
