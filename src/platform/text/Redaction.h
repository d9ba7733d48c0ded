#pragma once

#include <QString>

/// Writes "://***@" for the user name and password of every URL in the text.
QString maskURLCredentials(QString text);

/// Makes what another program or a server said fit to be shown: without bearer tokens, API keys and the credentials
/// of URLs, and cut to 4,096 bytes. Cut further only afterwards: half a secret is no longer recognised.
QString redactSecrets(QString text);
