#pragma once

#include <QString>

/// Writes "://***@" for the user name and password of every URL in the text.
QString maskURLCredentials(QString text);

/// What another program or a server said, without bearer tokens, API keys and the credentials of URLs. Cut it only
/// afterwards: half a secret is no longer recognised.
QString maskSecrets(QString text);

/// The same, cut to 4,096 bytes.
QString redactSecrets(QString text);
