#include "wire/MCPInstaller.h"

#include "platform/files/Files.h"
#include "platform/json/Json.h"
#include "platform/json/JsonSyntax.h"
#include "platform/process/Shell.h"

#include <QDir>

using ClientInfo = MCPInstaller::ClientInfo;
using ClientResult = MCPInstaller::ClientResult;
using ClientStatus = MCPInstaller::ClientStatus;

namespace {

/// One client's file, kept as it was written, so that the others' members keep their order and their digits.
class ClientFile {
    Q_DISABLE_COPY_MOVE(ClientFile)
public:
    explicit ClientFile(QString path) : m_path(std::move(path))
    {
        const auto bytes = readFile(m_path);
        m_isNew = !bytes;
        QStringDecoder decode(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
        m_text = decode(bytes.value_or("").trimmed().isEmpty() ? "{}" : *bytes);
        if (decode.hasError())
            refuse("It is not UTF-8");
        try {
            m_root = JsonSyntax::parse(m_text);
        } catch (const JsonError &) {
            refuse("It is not valid JSON"); // the reader's words would quote the file, which holds others' keys
        }
        if (!m_root.isObject())
            refuse("It holds no JSON object");

        auto servers = std::ranges::find(m_root.children, QString("mcpServers"), &JsonSyntax::key);
        if (servers == m_root.children.end())
            servers = m_root.children.insert(servers, { JsonSyntax::Kind::object, {}, u"\"mcpServers\"" });
        if (!servers->isObject())
            refuse("Its mcpServers is not an object");
        m_servers = &*servers;
    }

    bool starts(const QString &serverPath) const
    {
        const JsonSyntax *entry = m_servers->member(u"brindle", JsonSyntax::Kind::object);
        const JsonSyntax *command = entry ? entry->member(u"command", JsonSyntax::Kind::string) : nullptr;
        return command && command->string() == serverPath;
    }

    /// False when there was none.
    bool removeEntry()
    {
        return std::erase_if(m_servers->children, [](const JsonSyntax &server) { return server.key() == "brindle"; });
    }

    /// What the user has added to the entry, such as `env`, stays.
    void setEntry(const QString &serverPath)
    {
        m_entryText = QString(R"({"args": [], "command": %1})").arg(jsonStringLiteral(serverPath));
        JsonSyntax entry = JsonSyntax::parse(m_entryText);
        entry.keyToken = u"\"brindle\"";
        if (const JsonSyntax *old = m_servers->member(u"brindle", JsonSyntax::Kind::object)) {
            std::ranges::copy_if(old->children, std::back_inserter(entry.children), [](const JsonSyntax &member) {
                return member.key() != "args" && member.key() != "command";
            });
        }
        removeEntry();
        m_servers->children.push_back(std::move(entry));
    }

    void save() const
    {
        writeFileAtomically(m_path, [this](QFileDevice &file) {
            if (m_isNew) // clients put their logins beside our entry
                file.setPermissions(QFile::ReadOwner | QFile::WriteOwner);
            file.write(m_root.indentedText().toUtf8() + '\n');
        });
    }

private:
    [[noreturn]] void refuse(const QString &reason) const
    {
        throw FileError(QString("Could not read %1: %2").arg(m_path, reason));
    }

    QString m_path;
    bool m_isNew = false;
    QString m_text;
    QString m_entryText;
    JsonSyntax m_root;
    JsonSyntax *m_servers = nullptr;
};

QList<ClientResult> forEachClient(const QList<ClientInfo> &clients,
                                  const std::function<ClientStatus(ClientFile &)> &action)
{
    QList<ClientResult> results;
    for (const ClientInfo &client : clients) {
        if (!QFileInfo(client.folder).isDir()) {
            results.append({ client.name, ClientStatus::notInstalled });
            continue;
        }
        try {
            ClientFile file(client.configPath);
            results.append({ client.name, action(file) });
        } catch (const FileError &error) {
            results.append({ client.name, ClientStatus::failed, error.message() });
        }
    }
    return results;
}

}

QString ClientResult::statusText() const
{
    static constexpr std::array texts
        = { "Configured", "Already set up", "Not on this machine", "Removed", "Not configured", "Error: " };
    return texts.at(size_t(status)) + message;
}

MCPInstaller::MCPInstaller(QString home, const QString &programFolder)
    : m_home(std::move(home)),
      m_serverPath(QDir(programFolder).absoluteFilePath("brindle-mcp"))
{
}

QList<ClientInfo> MCPInstaller::clients() const
{
    return {
        { "Claude Desktop", m_home + "/.config/Claude/claude_desktop_config.json", m_home + "/.config/Claude" },
        { "Claude Code", m_home + "/.claude.json", m_home + "/.claude" },
        { "Cursor", m_home + "/.cursor/mcp.json", m_home + "/.cursor" },
        { "Windsurf", m_home + "/.codeium/windsurf/mcp_config.json", m_home + "/.codeium/windsurf" },
    };
}

std::optional<ClientInfo> MCPInstaller::client(const QString &word) const
{
    for (const ClientInfo &client : clients()) {
        if (word.toLower() == client.keyword() || word.toLower() == client.name.toLower())
            return client;
    }
    return std::nullopt;
}

QList<ClientResult> MCPInstaller::install(const QList<ClientInfo> &clients) const
{
    if (!isExecutableFile(m_serverPath))
        return { { "brindle-mcp", ClientStatus::failed, "brindle-mcp was not found beside Brindle." } };
    return forEachClient(clients, [this](ClientFile &file) {
        if (file.starts(m_serverPath))
            return ClientStatus::alreadyDone;
        file.setEntry(m_serverPath);
        file.save();
        return ClientStatus::configured;
    });
}

QList<ClientResult> MCPInstaller::uninstall(const QList<ClientInfo> &clients) const
{
    return forEachClient(clients, [](ClientFile &file) {
        if (!file.removeEntry())
            return ClientStatus::notConfigured;
        file.save();
        return ClientStatus::removed;
    });
}

QList<ClientResult> MCPInstaller::status(const QList<ClientInfo> &clients) const
{
    return forEachClient(clients, [this](ClientFile &file) {
        return file.starts(m_serverPath) ? ClientStatus::configured : ClientStatus::notConfigured;
    });
}
