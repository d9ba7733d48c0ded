#pragma once

struct Connection;

/// A saved connection keeps its identifier when it is edited to lead elsewhere, and the edits to the rows of one
/// database must never be saved to another.
bool leadToSameDatabase(const Connection &one, const Connection &other);

/// For the user to read: "host:port/database", or the path of a file.
QString addressOf(const Connection &connection);
