/*
 * Finds out how SQLite would convert a value by storing it in a throwaway table in memory and
 * reading it back, instead of imitating the rules for column types.
 */
#include "model/sqlite/StoredBySQLite.h"

#include "model/editing/SQLMutationBuilder.h"
#include "model/sqlite/SQLiteConnection.h"

DatabaseValue storedBySQLite(const DatabaseValue &value, const QString &declaredType)
{
    using enum SQLiteStatement::StorageClass;
    const SQLMutationBuilder sql(DatabaseType::sqlite);
    SQLiteConnection memory = SQLiteConnection::inMemory();
    memory.execute("CREATE TABLE t (v " + sql.quoteIdentifier(declaredType) + "); INSERT INTO t VALUES ("
                   + sql.literal(value) + ')');
    // Declared after `memory`, so it is finalized before the connection closes.
    SQLiteStatement row = memory.prepare("SELECT v FROM t");
    row.step();
    // The class of the stored cell decides, not that of the input: '1.5' in a NUMERIC column comes
    // back as the real 1.5. Blobs and NULL are returned as they were given.
    switch (row.storageClass(0)) {
    case integer: return DatabaseValue::integer(row.integer(0));
    case real: return DatabaseValue::double_(row.real(0));
    case text: return DatabaseValue::text(row.text(0));
    default: return value;
    }
}
