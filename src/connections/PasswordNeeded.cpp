#include "connections/PasswordNeeded.h"

#include <QRegularExpression>

PasswordNeeded::PasswordNeeded(const std::optional<QString> &refusal, bool isForSSH)
    : Error(refusal.value_or(
          "This desktop has no key ring, so no password is saved. Type it in the connection's editor.")),
      m_hasKeyRing(refusal.has_value()),
      m_isForSSH(isForSSH)
{
}

bool PasswordNeeded::mayExplain(const std::exception &failure)
{
    static const QRegularExpression words("password|passphrase|authenticat|access denied",
                                          QRegularExpression::CaseInsensitiveOption);
    return errorMessage(failure).contains(words);
}
