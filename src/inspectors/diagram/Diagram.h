#pragma once

#include "model/SchemaInfo.h"

/// What an entity-relationship diagram says, wherever it is drawn. Equal diagrams look the same.
struct Diagram {
    struct Row {
        QString name;
        QString type;
        bool isPrimaryKey = false;
        bool isForeignKey = false;

        bool operator==(const Row &) const = default;
    };

    struct Table {
        QString title;
        QList<Row> rows;
        qsizetype omittedColumns = 0;

        bool operator==(const Table &) const = default;
    };

    struct LinkEnd {
        qsizetype table = 0;
        /// Absent when the table has no such column.
        std::optional<qsizetype> row;

        bool operator==(const LinkEnd &) const = default;
    };

    /// One foreign key; of a composite one the first pair of columns.
    struct Link {
        LinkEnd source;
        LinkEnd target;

        bool operator==(const Link &) const = default;
    };

    QList<Table> tables;
    QList<Link> links;

    /// Of the schema's tables, without its views.
    static Diagram of(const SchemaInfo &schema);

    bool operator==(const Diagram &) const = default;
};
