#pragma once

#include "tabs/TabKind.h"

#include <QStringList>

// What each kind of tab keeps over a restart. Carets count UTF-16 code units.

enum class SortOrder { ascending, descending };
constexpr auto rawValues(SortOrder) { return std::array { "ascending", "descending" }; }

struct SQLPayload {
    QString sqlText;
    qint64 cursorOffset = 0;
    double scrollY = 0;
    /// The text is what last ran in the tab.
    bool hasRun = false;

    bool operator==(const SQLPayload &) const = default;
};

struct TablePayload {
    // No view reads these five; they are carried along so that saving loses nothing.
    std::optional<QString> sortColumn;
    std::optional<SortOrder> sortOrder;
    QStringList filters;
    std::optional<qint64> pageSize;
    double scrollY = 0;
    /// An SQL condition that the tab applies once and then removes.
    std::optional<QString> initialFilter;

    bool operator==(const TablePayload &) const = default;
};

struct CollectionPayload {
    bool operator==(const CollectionPayload &) const = default;
};

struct MongoQueryPayload {
    QString text;
    qint64 cursorOffset = 0;
    double scrollY = 0;
    /// Empty while none is chosen.
    QString currentDatabase;
    bool hasRun = false;

    bool operator==(const MongoQueryPayload &) const = default;
};

struct NotebookPayload {
    QUuid notebookId;
    std::optional<QString> filePath;

    bool operator==(const NotebookPayload &) const = default;
};

/// Also of the schema map.
struct ERDPayload {
    bool operator==(const ERDPayload &) const = default;
};

struct DriftPayload {
    bool operator==(const DriftPayload &) const = default;
};

struct QueryPlanPayload {
    std::optional<QString> sourceSQL;

    bool operator==(const QueryPlanPayload &) const = default;
};

struct TerminalPayload {
    bool operator==(const TerminalPayload &) const = default;
};

struct ORMExportPayload {
    enum class Mode { greenfield, brownfield, migration };

    Mode mode = Mode::greenfield;
    QString ormName = "Prisma";
    std::optional<QString> projectRootPath;
    std::optional<QString> outputFilePath;
    QStringList schemaScope;

    bool operator==(const ORMExportPayload &) const = default;
};
constexpr auto rawValues(ORMExportPayload::Mode) { return std::array { "greenfield", "brownfield", "migration" }; }

/// Nothing ties a stored payload to the kind of its tab: a reader takes another case for "nothing saved".
using TabPayload = std::variant<SQLPayload, TablePayload, CollectionPayload, MongoQueryPayload, NotebookPayload,
                                ERDPayload, DriftPayload, QueryPlanPayload, TerminalPayload, ORMExportPayload>;

TabPayload defaultPayload(const TabKind &kind);

void to_json(Json &json, const TabPayload &payload);
void from_json(const Json &json, TabPayload &payload);
