#include "cli/project/AddressKeys.h"

#include "model/connection/SSLParameters.h"

using reader::Value;

static CannotTell computed(const Value &value, const QString &name, const QString &file)
{
    return CannotTell(value.problem.isEmpty() ? QString("%1 in %2 is computed").arg(name, file) : value.problem);
}

AddressKeys::AddressKeys(Value object, const QString &name, QString file)
    : m_object(std::move(object)),
      m_file(std::move(file))
{
    if (m_object.isNone())
        throw CannotTell(m_object.problem.isEmpty() ? QString("%1 has no %2").arg(m_file, name) : m_object.problem);
    if (m_object.kind == Value::Kind::text) {
        const Value url = std::exchange(m_object, Value::object());
        m_object.set("url", url);
    }
    if (m_object.kind != Value::Kind::object)
        throw computed(m_object, name, m_file);
}

QString AddressKeys::text(const QStringList &keys) const
{
    for (const QString &key : keys) {
        const Value value = m_object[key];
        if (!value.isTextOrNumber() && !value.isNone())
            throw computed(value, key, m_file);
        if (!value.text.isEmpty())
            return value.text;
    }
    return {};
}

Address AddressKeys::address(const QString &engineWord) const
{
    const QStringList urlKeys { "url", "connectionString", "uri" };
    refuse({ "replication", "resourceArn" });
    const QString url = text(urlKeys);
    Address address;
    if (looksLikeURL(url)) {
        address = Address::fromURL(url);
    } else if (engineWord.isEmpty()
               || (url.isEmpty() && !unsetVariable(urlKeys).isEmpty() && text({ "database" }).isEmpty())) {
        throwMissing(urlKeys, "database");
    } else if (address.type = engineCalled(engineWord); !url.isEmpty()) {
        address = address.type == DatabaseType::sqlite ? Address::ofSQLiteFile(url.section('?', 0, 0))
                                                       : Address::fromURL(url);
    }
    address = completed(address,
                        { { "host" },
                          { "port" },
                          { "user", "username" },
                          { "password" },
                          { "database" },
                          { "filename", "storage", "database" } });
    if (address.url.isEmpty() && address.host.isEmpty() && address.database.isEmpty())
        throwMissing(urlKeys, "database");
    if (const QString socket = address.type == DatabaseType::mysql ? mySQLSocket(address.host) : ""; !socket.isEmpty())
        address.host = socket;
    if (!address.sslMode && address.type != DatabaseType::sqlite)
        address.sslMode = sslMode();
    return address;
}

Address AddressKeys::djangoAddress() const
{
    const QString engine = text({ "ENGINE" });
    if (engine.isEmpty())
        throwMissing({ "ENGINE" }, "ENGINE");
    Address address = completed({ .type = engineCalled(engine.section('.', -1)) },
                                { { "HOST" }, { "PORT" }, { "USER" }, { "PASSWORD" }, { "NAME" }, { "NAME" } });
    if (m_object["OPTIONS"].kind == Value::Kind::object) {
        if (address.host.isEmpty())
            object("OPTIONS").refuse({ "service", "read_default_file" });
        address.sslMode = object("OPTIONS").sslMode();
    }
    return address;
}

void AddressKeys::refuse(const QStringList &keys) const
{
    for (const QString &key : keys) {
        if (m_object.members->byKey.contains(key) && !m_object[key].isNone())
            throw CannotTell(key + " is not supported");
    }
}

QString AddressKeys::mySQLSocket(const QString &host) const
{
    for (const QString options : { "dialectOptions", "extra" }) {
        if (const Value path = m_object[options]["socketPath"]; path.isTextOrNumber())
            return path.text;
    }
    // Rails' key counts only where no other machine is named.
    return host.isEmpty() || host == "localhost" ? text({ "socketPath", "socket" }) : text({ "socketPath" });
}

Address AddressKeys::completed(Address address, const Names &names) const
{
    const auto complete = [this](QString &part, const QStringList &keys) { part = part.isEmpty() ? text(keys) : part; };
    const QStringList &databaseKeys = address.type == DatabaseType::sqlite ? names.file : names.database;
    complete(address.database, databaseKeys);
    const bool hasDefault = address.type != DatabaseType::sqlite && unsetVariable(databaseKeys).isEmpty();
    if (address.database.isEmpty() && !hasDefault)
        throwMissing(databaseKeys, "database");
    if (address.type == DatabaseType::sqlite)
        return address;

    complete(address.host, names.host);
    complete(address.user, names.user);
    complete(address.password, names.password);
    if (!address.port)
        address.port = portNumber(text(names.port));
    return address;
}

std::optional<SSLMode> AddressKeys::sslMode() const
{
    // Some ORMs keep the driver's own keys apart.
    for (const Value &keys : { m_object, m_object["dialectOptions"], m_object["extra"] }) {
        if (keys.kind != Value::Kind::object)
            continue;
        for (const auto &[name, value] : keys.members->byKey) {
            if (value.isUnknown() && namesSSLMode(name))
                throw computed(value, name, m_file);
            // An object holds certificates and the like, and so asks for encryption.
            const bool isObject = value.kind == Value::Kind::object;
            if (const auto mode = chosenSSLMode(name, isObject ? "true" : value.text); mode && !value.isUnknown())
                return mode;
        }
    }
    return std::nullopt;
}

void AddressKeys::throwMissing(const QStringList &keys, const QString &what) const
{
    const QString unset = unsetVariable(keys);
    throw CannotTell(unset.isEmpty() ? QString("%1 names no %2").arg(m_file, what) : unset);
}

QString AddressKeys::unsetVariable(const QStringList &keys) const
{
    for (const QString &key : keys) {
        if (const QString problem = m_object[key].problem; !problem.isEmpty())
            return problem;
    }
    return {};
}
