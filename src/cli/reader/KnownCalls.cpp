/*
 * Works out what well-known functions and methods would return, from arguments that have already
 * been evaluated. `callFunction` takes a dotted name, `callMethod` a value that is already known;
 * both pick a helper that looks up a variable, converts text or joins paths. Three outcomes stay
 * apart throughout: a known value, none for what is not set, and unknown for what cannot be told.
 * The helpers pass on the `problem` of a value they cannot use, so that the reason for a missing
 * setting survives the calls around it.
 */
#include "cli/reader/KnownCalls.h"

#include "cli/Address.h"
#include "cli/ProjectFolder.h"

#include <QDir>
#include <QRegularExpression>

namespace reader {

namespace {

bool isOneOf(const QString &name, const QStringList &names) { return names.contains(name); }

// With two nones the first is kept, and with it the problem that says which variable is not set.
Value either(const Value &first, const Value &second) { return first.isNone() && !second.isNone() ? second : first; }

Value variableOrDefault(const Value &name, const Value &fallback, const Reading &reading)
{
    // A name that cannot be told gives unknown even where there is a fallback, since the variable
    // might be set.
    return name.kind == Value::Kind::text ? either(reading.variable(name.text), fallback) : Value {};
}

QList<Value> positional(const Value &arguments)
{
    // With open arguments the count is uncertain, so one unknown part stands for all and makes a
    // joined path unknown.
    if (arguments.members->isOpen)
        return { Value {} };
    QList<Value> values;
    // Positions are the keys "0", "1" and so on; the first gap ends the list, which leaves out
    // named arguments.
    while (arguments.members->byKey.contains(QString::number(values.size())))
        values.append(arguments[QString::number(values.size())]);
    return values;
}

Value parentOf(const Value &path)
{
    // Cleaning comes first because QFileInfo would give "a/b" as the path of "a/b/", where the
    // parent is "a".
    return path.kind == Value::Kind::text ? Value::ofText(QFileInfo(QDir::cleanPath(path.text)).path()) : Value {};
}

/// One entry of Django's DATABASES. It has the keys of the URL's parts, since later lines may replace single ones.
Value djangoDatabase(const Value &url)
{
    Value database = Value::object();
    // No URL still gives an object, so that later lines can fill in its keys; a URL that cannot be
    // told gives unknown instead.
    if (url.isNone() || (url.kind == Value::Kind::text && url.text.isEmpty())) {
        database.problem = url.problem;
        return database;
    }
    if (url.kind != Value::Kind::text)
        return { .problem = url.problem };
    try {
        const Address address
            = Address::fromURL(QString(url.text).replace(QRegularExpression("^sqlite:///"), "sqlite:"));
        database.set("ENGINE", Value::ofText(rawValue(address.type)));
        database.set("NAME", Value::ofText(address.database));
        database.set("HOST", Value::ofText(address.host));
        database.set("PORT", Value::ofText(address.port ? QString::number(*address.port) : QString()));
        database.set("USER", Value::ofText(address.user));
        database.set("PASSWORD", Value::ofText(address.password));
        database.set("OPTIONS", Value::object());
        if (address.sslMode)
            database["OPTIONS"].set("sslmode", Value::ofText(rawValue(*address.sslMode)));
        return database;
    } catch (const CannotTell &error) {
        return { .problem = error.message() };
    }
}

/// By the words on which the usual libraries agree.
Value asBoolean(const Value &value)
{
    if (value.kind != Value::Kind::text)
        return value;
    const QString word = value.text.toLower();
    const bool isTrue = isOneOf(word, { "true", "yes", "y", "on", "1" });
    // A word from neither list is unknown rather than false.
    return isTrue || isOneOf(word, { "false", "no", "n", "off", "0", "" }) ? Value::ofBoolean(isTrue) : Value {};
}

/// `env("A")` and `config("A")` may have been told to turn the text into something else.
Value converted(const Value &value, const Value &cast)
{
    // A cast is usually a bare name such as `int`, which evaluates to an unknown value whose text
    // is that name; so only the text is compared.
    if (cast.text.endsWith("db_url") || cast.text.endsWith(".parse"))
        return djangoDatabase(value);
    // Without a cast, "False" might be kept as text, which is true, or be turned into a boolean,
    // so it becomes unknown. With `str` it stays text.
    const bool mayMeanFalse
        = value.kind == Value::Kind::text && isOneOf(value.text.toLower(), { "false", "off", "no", "0" });
    if (cast.text == "int")
        return asNumber(value);
    if (cast.text == "bool")
        return asBoolean(value);
    return (cast.isNone() && !mayMeanFalse) || cast.text == "str" ? value : Value {};
}

std::optional<Value> callPathFunction(const QString &dottedName, const Value &arguments, const Reading &reading)
{
    static const QRegularExpression pathModule(R"(^(os\.path|path|pathlib)\.)");
    const QString name = QString(dottedName).remove(pathModule);
    if (name == "dirname")
        return parentOf(arguments["0"]);
    if (isOneOf(name, { "Path", "join" })) {
        QList<Value> parts = positional(arguments);
        // Node's `join` appends even a part that begins with "/".
        for (qsizetype index = 1; reading.language == Language::javaScript && index < parts.size(); ++index)
            parts[index].text.prepend("./");
        return joinedPath(parts);
    }
    // Starting from the project's folder makes relative parts absolute; an absolute part later on
    // still replaces it.
    if (isOneOf(name, { "resolve", "abspath", "realpath" }))
        return joinedPath(QList { Value::ofText(reading.folder.path()) } + positional(arguments));
    return std::nullopt;
}

}

bool namesEnvironment(const QString &name)
{
    return isOneOf(name, { "process.env", "env", "os.environ", "environ", "ENV" });
}

Value variable(const QString &name, const ProjectFolder &folder)
{
    const auto text = folder.variable(name);
    return text ? Value::ofText(*text) : Value::none(name + " is not set");
}

// Turning none into unknown keeps conditions and `either` from treating the variable as absent,
// while the problem is kept.
Value required(const Value &variable) { return variable.isNone() ? Value { .problem = variable.problem } : variable; }

Value asNumber(const Value &value)
{
    if (value.isNone() || (value.isTextOrNumber() && value.text.isEmpty()))
        return Value::none(value.problem);
    bool isNumber = false;
    const qint64 number = value.text.toLongLong(&isNumber);
    // The number is written anew, so "05432" becomes "5432"; text such as "80a" gives unknown.
    return isNumber ? Value { Value::Kind::number, QString::number(number) } : Value { .problem = value.problem };
}

Value joinedPath(const QList<Value> &parts)
{
    QString path = ".";
    for (const Value &part : parts) {
        // The length is checked before each further part, so a long list cannot grow the path
        // without end.
        if (part.kind != Value::Kind::text || path.size() > PATH_MAX)
            return { .problem = part.problem };
        path = QDir(path).filePath(part.text);
    }
    return Value::ofText(QDir::cleanPath(path));
}

Value callFunction(const QString &name, const Value &arguments, const Reading &reading)
{
    const Value first = arguments["0"];
    const Value fallback = either(arguments["default"], arguments["1"]);
    const auto urlIn = [&](const Value &variableName) {
        return djangoDatabase(
            variableOrDefault(either(variableName, Value::ofText("DATABASE_URL")), fallback, reading));
    };
    const auto insistOnVariable = [&] {
        const Value value = variableOrDefault(first, fallback, reading);
        const auto &given = arguments.members->byKey;
        // Looks for the key and not the value, since a default of `None` is also a default: the
        // result is then none, not unknown.
        return given.contains("default") || given.contains("1") ? value : required(value);
    };

    if (isOneOf(name, { "os.getenv", "getenv", "os.environ.get", "environ.get", "env.get" }))
        return variableOrDefault(first, fallback, reading);
    if (isOneOf(name, { "env.str", "ENV.fetch", "configService.get", "configService.getOrThrow" }))
        return insistOnVariable();
    if (name == "env.int")
        return asNumber(insistOnVariable());
    if (name == "env.bool")
        return asBoolean(insistOnVariable());
    if (isOneOf(name, { "env", "config" }))
        return converted(insistOnVariable(), arguments["cast"]);
    if (name == "dj_database_url.parse")
        return djangoDatabase(first);
    if (isOneOf(name, { "dj_database_url.config", "env.db", "env.db_url" }))
        return urlIn(either(first, either(arguments["env"], arguments["var"])));
    if (isOneOf(name, { "Number", "parseInt", "Number.parseInt", "int" }))
        return asNumber(first);
    // These hand back their argument. An unknown one loses its text, which could otherwise be
    // taken for the name of a function or of the environment.
    if (isOneOf(name, { "str", "defineConfig", "find_dotenv", "dotenv.find_dotenv" }))
        return first.isUnknown() ? Value { .problem = first.problem } : first;
    if (name == "dict") {
        const Value dictionary = Value::object();
        dictionary.merge(first);
        dictionary.merge(arguments);
        // Keywords are merged last and so win over the positional dictionary, which the second
        // merge has also copied in under "0".
        dictionary.members->byKey.erase("0");
        return dictionary;
    }
    return callPathFunction(name, arguments, reading).value_or(Value {});
}

Value callMethod(const Value &owner, const QString &name, const Value &arguments)
{
    if (name == "to_i")
        return asNumber(owner);
    if (isOneOf(name, { "to_s", "to_json" }) || (name == "resolve" && positional(arguments).isEmpty()))
        return owner;
    // Blank text becomes none, so that a following `||` turns to its other side.
    if (name == "presence")
        return owner.kind == Value::Kind::text && owner.text.trimmed().isEmpty() ? Value::none() : owner;
    return name == "parent" ? parentOf(owner) : Value { .problem = owner.problem };
}

}
