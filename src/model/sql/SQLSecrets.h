#pragma once

#include "model/sql/SQLLexer.h"

/// Whether a name, or a text with names in it, speaks of passwords, tokens and their like.
bool namesSecret(QStringView text);

/// Whether a query speaks of passwords and their like, or may give one to a column that it does not name.
bool mayHoldSecret(const QString &query, const QList<SQLToken> &tokens, DatabaseType dialect);

/// `sql` with `mask` for all that its statements give to logins, settings, files, other servers and programs. What rows
/// are asked for, or get, stays: "WHERE password = 'x'" is a question like any other, and worth running again.
QString withoutSecrets(const QString &sql, DatabaseType dialect, const QString &mask);

/// What a server says of a statement with secrets. It may quote half of one, so all that it quotes of the text goes.
QString withoutExcerpts(QString message);
