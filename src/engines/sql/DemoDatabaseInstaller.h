#pragma once

#include "model/connection/Connection.h"
#include "platform/Error.h"

class DemoDatabaseError final : public Error {
public:
    static DemoDatabaseError invalidSeed() { return DemoDatabaseError("The demo database could not be validated."); }

private:
    using Error::Error;
};

/// Provides a small SQLite file with a fictional shop, for users who have no server at hand.
struct DemoDatabaseInstaller {
    QString directory;

    /// Gives the path of the demo file. A valid one is left untouched, any other replaced. Blocks, so call it off the
    /// main thread. Throws FileError, SQLiteError or DemoDatabaseError.
    QString install() const;

    /// A new, unsaved connection that opens the file read-only.
    static Connection makeConnection(const QString &path);
};
