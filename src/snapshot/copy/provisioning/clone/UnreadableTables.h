#pragma once

#include "snapshot/copy/provisioning/clone/SchemaDump.h"

#include <QMap>
#include <QTemporaryDir>

/// The tables that the source's login may not read: `pg_dump` would stop at the first of them. Yet the views, functions,
/// policies and foreign keys that need one could not be created without it. So the destination gets bare tables in
/// their place, and in the end drops these together with all that needs them.
class UnreadableTables {
public:
    /// What `psql` has to ask the source.
    static QStringList question();

    explicit UnreadableTables(const QString &answer);

    /// The dump then reads files that go with this object.
    void leaveOutOf(SchemaDump &dump) const;

private:
    /// Gives its path.
    QString writeStatements(const QString &kind) const;

    QMap<QString, QStringList> m_textsByKind;
    QTemporaryDir m_folder;
};
