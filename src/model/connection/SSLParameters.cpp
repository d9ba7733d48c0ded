/*
 * Finds the SSL mode in a URL's query and sets apart the names of the parameters that it does not
 * use.
 */
#include "model/connection/SSLParameters.h"

#include "model/connection/ConnectionURL.h"

static QString withoutSeparators(const QString &name) { return name.toLower().remove('-').remove('_'); }

// "sslMode", "ssl-mode" and "SSL_MODE" are all the same name.
bool namesSSLMode(const QString &parameter) { return withoutSeparators(parameter) == "sslmode"; }

std::optional<SSLMode> chosenSSLMode(const QString &parameter, const QString &value)
{
    using enum SSLMode;
    static const QHash<QString, SSLMode> otherWords {
        { "disabled", disable }, { "preferred", prefer }, { "required", require },
        { "true", require },     { "1", require },        { "verify-identity", verifyFull },
    };
    if (!namesSSLMode(parameter) && parameter.toLower() != "ssl")
        return std::nullopt;
    const QString word = value.toLower().replace('_', '-');
    // Underscores become hyphens first, so "VERIFY_CA" is read as "verify-ca".
    return otherWords.contains(word) ? otherWords[word] : fromRawValue<SSLMode>(word);
}

ServerURLParameters::ServerURLParameters(const QString &query)
{
    for (const QString &item : query.split('&', Qt::SkipEmptyParts)) {
        const QString name = percentDecodedIfValid(item.section('=', 0, 0));
        // A bare "sslmode" without a "=" counts as prefer.
        const bool isEmpty = !item.contains('=') && namesSSLMode(name);
        const auto mode = isEmpty ? SSLMode::prefer : chosenSSLMode(name, percentDecodedIfValid(item.section('=', 1)));
        // The last one counts.
        if (mode || namesSSLMode(name)) {
            // A wrong value clears an earlier good mode, and a good one clears an earlier
            // complaint.
            sslMode = mode;
            withWrongSSLMode = mode ? QString() : name;
        } else {
            // An "ssl" with an unknown value lands here too, as only a wrong sslmode is recorded
            // as an error.
            unused << name;
        }
    }
}
