#include "engines/sql/mysql/MySQLErrorText.h"

#include <errmsg.h>

QString mySQLErrorText(unsigned code, const QString &message)
{
    const QString prefix = "MySQL: ";
    switch (code) {
    case CR_SERVER_GONE_ERROR:
    case CR_SERVER_LOST: return prefix + "Connection closed.";
    case CR_MALFORMED_PACKET: return prefix + "Unknown protocol error";
    // The library's own message garbles the plugin's name.
    case CR_PLUGIN_NOT_ALLOWED:
        return prefix
            + "Unsupported auth plugin name: only mysql_native_password, client_ed25519, caching_sha2_password and "
              "sha256_password are supported.";
    }
    return isOfMySQLClient(code) ? message : prefix + message;
}

bool isOfMySQLClient(unsigned code)
{
    return (code >= CR_MIN_ERROR && code <= CR_MAX_ERROR) || (code >= CER_MIN_ERROR && code <= CER_MAX_ERROR);
}
