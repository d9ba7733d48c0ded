#include "connections/PasswordNeeded.h"

#include <QRegularExpression>

bool PasswordNeeded::mayExplain(const std::exception &failure)
{
    static const QRegularExpression words("password|passphrase|authenticat|access denied",
                                          QRegularExpression::CaseInsensitiveOption);
    return errorMessage(failure).contains(words);
}
