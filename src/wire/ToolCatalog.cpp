/*
 * Builds the list of tools offered to agents, as JSON in the shape that MCP lists them, and tells
 * which arguments a tool takes. The entries are written as compact tables, and one helper turns
 * each into a JSON Schema with hints about its effect. The list is built on first use and the same
 * object is handed out from then on. The argument names are read back out of the finished schemas,
 * so what is published and what is looked up have one source.
 */
#include "wire/ToolCatalog.h"

namespace {

// What a call can do at worst; the hints for the client are derived from it. A tool whose effect
// depends on the statement it is given, such as execute_query, counts as mayWrite even though many
// of its calls only read.
enum class Effect { reads, changesSessions, mayWrite };

// One property of a tool's input schema. The entries fill it by position, so the order of the
// members matters: a fourth value lands in isRequired. The pointers own nothing and here point to
// string literals, which live as long as the program.
struct Argument {
    const char *name;
    const char *type;
    const char *description;
    bool isRequired = false;
    // Empty means that the schema names no fixed values; otherwise they become its "enum".
    std::vector<const char *> choices;
};

// Lets an entry end in a word instead of a bare true.
constexpr bool required = true;

// Turns one row of the catalog into its JSON entry. The arguments are copied into the schema, so
// the list passed in need not outlive the call.
Json tool(const char *name, Effect effect, const char *description, std::initializer_list<Argument> arguments = {})
{
    // "properties" starts as an empty object, so a tool without arguments still has one there and
    // not null. toolArguments relies on the key being present.
    Json schema = { { "type", "object" }, { "properties", Json::object() }, { "additionalProperties", false } };
    for (const Argument &argument : arguments) {
        Json &property = schema["properties"][argument.name];
        property = { { "type", argument.type }, { "description", argument.description } };
        if (!argument.choices.empty())
            property["enum"] = argument.choices;
        // The key is absent until the first push_back, which makes an array of the null found
        // there. mongo_find thus gets ["database", "collection"], while get_schema has no
        // "required" at all.
        if (argument.isRequired)
            schema["required"].push_back(argument.name);
    }
    Json annotations = { { "readOnlyHint", effect == Effect::reads } };
    // MCP takes a tool that is not read-only to be destructive unless told otherwise. Opening or
    // closing a session destroys no data, so that is denied here; for mayWrite the default is left
    // to stand.
    if (effect == Effect::changesSessions)
        annotations["destructiveHint"] = false;
    return {
        { "name", name }, { "description", description }, { "inputSchema", schema }, { "annotations", annotations }
    };
}

// Arguments that several tools share are declared once at the top, so that their wording stays the
// same wherever they are copied in.
Json makeCatalog()
{
    // Required, because a session is opened or closed for a named connection and not for whichever
    // is open in the window.
    const Argument savedConnection { "connection_id", "string", "An id from list_connections.", required };
    const Argument anyConnection { "connection_id", "string",
                                   "An id from list_connections; runs in a session apart from the user's, which keeps "
                                   "what you set there. Default: "
                                   "the connection that is open in Brindle's window; where an answer lacks what the "
                                   "user has not committed yet, it "
                                   "says so. In both the user comes first, and may end what runs." };
    // Optional, and no choice of connection: the tools that take it work on the window's
    // connection.
    const Argument windowsConnection { "connection_id", "string",
                                       "When given, it must be the id of the window's connection." };
    const Argument database { "database", "string", "A name from mongo_list_databases.", required };
    const Argument collection { "collection", "string", "A name from mongo_list_collections.", required };

    // The elements are objects and not pairs that begin with a string, so the JSON library makes
    // an array of them. toolArguments walks that array.
    return {
        tool("list_connections", Effect::reads,
             "Lists the connections saved in Brindle as a JSON array: id, name, type, environment, database, "
             "isReadOnly, isActive (open in the window) and sessionOpen (open for agents). Holds no credentials."),
        tool("get_active_connection", Effect::reads,
             "Gives the connection that is open in Brindle's window, as a JSON array of one entry like those of "
             "list_connections. Tools use it when no connection_id is given."),
        tool("connect_connection", Effect::changesSessions,
             "Opens a session for agents on a saved connection, with the credentials that Brindle keeps, and gives its "
             "JSON entry. The window's connection does not change.",
             { savedConnection }),
        tool("disconnect_connection", Effect::changesSessions,
             "Closes the agents' session of a saved connection and gives its JSON entry. The window's session stays.",
             { savedConnection }),
        tool("execute_query", Effect::mayWrite,
             "Runs SQL on PostgreSQL, MySQL or SQLite and gives a text table, then the number of rows read or changed. "
             "Unless the user has allowed writes in Brindle, only a single statement that reads will run. Each call "
             "stands alone: send a transaction whole, from BEGIN to COMMIT, and with a connection_id. The answer to an "
             "INSERT names the new key; on PostgreSQL ask for it with RETURNING.",
             { { "sql", "string", "The statement, in the database's dialect.", required },
               { "limit", "integer",
                 "Most rows of a SELECT that has no LIMIT of its own. Default 100; capped by the user's setting." },
               anyConnection }),
        tool("explain_query", Effect::mayWrite,
             "Gives the plan of one SQL statement as an indented text, with costs and row estimates where the database "
             "has them.",
             { { "sql", "string", "The statement, without EXPLAIN.", required },
               { "analyze", "boolean",
                 "Really runs the statement and adds measured times; one that writes needs writes to be allowed. "
                 "Default false." },
               anyConnection }),
        tool("get_schema", Effect::reads,
             "Describes tables, or MongoDB collections, as text: columns with their types and defaults, keys and "
             "indexes. Views are left out.",
             { { "table", "string", "One table's name in any case, with or without its schema. Default: all tables." },
               anyConnection }),
        tool("check_drift", Effect::reads,
             "Compares the schema that the user's ORM project declares with the database and lists the differences. "
             "Uses the connection in Brindle's window, which must have been opened by `brin .` in that project.",
             { windowsConnection }),
        tool("search_schema", Effect::reads,
             "Finds tables, views, columns, indexes, foreign keys, functions and procedures by a part of their name, "
             "and lists them by kind.",
             { { "query", "string", "What the name contains, in any case.", required },
               { .name = "type",
                 .type = "string",
                 .description = "The kind to search. Default all.",
                 .choices = { "all", "table", "column", "index", "fk", "function", "procedure" } },
               anyConnection }),
        tool("mongo_list_databases", Effect::reads,
             "Lists the databases, one a line, of the MongoDB connection that is open in Brindle's window.",
             { windowsConnection }),
        tool("mongo_list_collections", Effect::reads,
             "Lists a database's collections and views, one a line with its kind. Uses the MongoDB connection that is "
             "open in Brindle's window.",
             { database, windowsConnection }),
        tool("mongo_find", Effect::reads,
             "Finds documents and gives them as an array in canonical Extended JSON. Uses the MongoDB connection that "
             "is open in Brindle's window.",
             { database,
               collection,
               { "filter", "string", "A query document as Extended JSON text. Default {}." },
               { "projection", "string", R"(A document as JSON text, such as {"name": 1}.)" },
               { "sort", "string", R"(A document as JSON text, such as {"total": -1}.)" },
               { "skip", "integer", "How many documents to pass over. Default 0." },
               { "limit", "integer", "Most documents. Default 100; capped by the user's setting." },
               windowsConnection }),
        tool("mongo_aggregate", Effect::mayWrite,
             "Runs a pipeline and gives all its documents as an array in canonical Extended JSON, so end it with "
             "$limit. $out and $merge need writes to be allowed. Uses the MongoDB connection that is open in Brindle's "
             "window.",
             { database,
               collection,
               { "pipeline", "string", "An array of stages as Extended JSON text.", required },
               windowsConnection }),
    };
}

}

const Json &toolCatalog()
{
    // A local static is initialised once, on the first call, even if several threads arrive
    // together. The reference stays valid until the program ends.
    static const Json catalog = makeCatalog();
    return catalog;
}

// Searches the catalog by exact name. An unknown tool gives an empty list, and so does a known one
// without arguments, such as get_active_connection; the result alone does not tell them apart.
QStringList toolArguments(const QString &tool)
{
    QStringList names;
    for (const Json &entry : toolCatalog()) {
        // Reading a key of a const Json requires that it exists; tool() writes "name" and
        // "inputSchema" into each entry.
        if (entry["name"].get<QString>() != tool)
            continue;
        // The names come in the order in which Json keeps its keys, which need not be the order of
        // declaration.
        for (const auto &argument : entry["inputSchema"]["properties"].items())
            names << QString::fromStdString(argument.key());
    }
    return names;
}
