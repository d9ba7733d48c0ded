#pragma once

class SQLiteConnection;

/// Applies, in order and each as one transaction, the migrations that history.db has not had yet.
void migrateAppDatabase(SQLiteConnection &db);
