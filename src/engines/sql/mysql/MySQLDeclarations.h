#pragma once

#include "model/SchemaInfo.h"

/// Turns what information_schema says of columns and indexes into the SQL that declares them. `extra` is a column's
/// EXTRA.
class MySQLDeclarations {
public:
    explicit MySQLDeclarations(bool isMariaDB) : m_isMariaDB(isMariaDB) { }

    QString expression(QString listed) const;
    QString generatedClause(const QString &listedExpression, const QString &extra) const;
    /// Default, ON UPDATE and AUTO_INCREMENT; nothing where the column has none of them.
    std::optional<QString> valueClause(const ColumnDefinition &column, const QString &extra) const;
    static QString indexLine(const IndexInfo &index, const QStringList &parts);

private:
    QString defaultSQL(const ColumnDefinition &column, const QString &extra) const;

    bool m_isMariaDB;
};
