#pragma once

#include "drift/check/eloquent/Evaluator.h"
#include "drift/check/eloquent/MethodCall.h"
#include "drift/check/eloquent/SchemaDraft.h"

namespace eloquent {

/// Does to one table what the `$table` of a migration would.
class Blueprint {
public:
    Blueprint(SchemaDraft &schema, const QString &tableName, bool isNewTable, const Evaluator &evaluator);

    /// Throws Unknowable.
    void apply(const CallChain &chain);
    /// For a call that `apply` does not know. It adds something, unless its name says that it changes what is there.
    void forgetWhatMayChange(const CallChain &chain);
    /// Of code that got hold of the table.
    void forgetWhatMayChange(QStringView code);
    /// Whether it sounds as if it took something away or altered it.
    static bool mayChange(QStringView code);

    const QString &tableName() const { return m_tableName; }

private:
    // Each tells whether the chain was of its kind.
    bool applyToIndexes(const CallChain &chain);
    bool applyToColumns(const MethodCall &call);
    bool applyShorthand(const MethodCall &call);

    void declareColumnAndKey(const CallChain &chain);
    void declareColumn(const CallChain &chain);
    QString columnName(const MethodCall &call) const;
    QString optionalName(SourceTokens argument, const QString &otherwise) const;
    void upsertColumn(ColumnDefinition column);
    void renameColumn(const QString &from, const QString &to);

    /// `kind` is the method that makes it, and the end of its usual name.
    QString usualName(const QString &kind, const QStringList &columns) const;
    void addIndex(const QString &kind, const QStringList &columns, SourceTokens name);
    void dropIndex(const QString &kind, SourceTokens nameOrColumns);
    void addForeignKey(const QStringList &columns, SourceTokens name, const CallChain &chain);
    QString referencedTable(const QString &column, const CallChain &chain) const;
    void dropForeignKey(const QString &name, const QStringList &columns);

    SchemaDraft &m_schema;
    QString m_tableName;
    bool m_isNewTable;
    const Evaluator &m_evaluator;
    /// Those that columns ask for. Laravel makes them last, whatever the closure drops behind.
    QSet<QString> m_lastIndexes;
    /// Looked up for each chain: a migration may drop or rename the table from inside its own closure.
    TableInfo *m_table = nullptr;
};

}
