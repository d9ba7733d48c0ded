#include "platform/text/Redaction.h"
#include "support/Testing.h"

TEST(Redaction, HidesSecretsBeforeItCuts)
{
    const QString filler(4080, 'x');
    const std::pair<QString, QString> cases[] {
        { "Authorization: bearer abc.def next", "Authorization: Bearer [REDACTED] next" },
        { "key sk-ant-12345678, not sk-short", "key [REDACTED], not sk-short" },
        { "API_Key = abc x-api-key:def", "API_Key = [REDACTED] x-api-key:[REDACTED]" },
        { "postgres://me:p@ss@host/db and https://host/a@b", "postgres://***@host/db and https://host/a@b" },
        { "mysql://me:a/b@host/db and http://host:80/@a", "mysql://***@host/db and http://host:80/@a" },
        { filler + " mysql://me:password@host", filler + " mysql://***@hos" },
        { filler + "123456789012345€", filler + "123456789012345\uFFFD" },
    };
    for (const auto &[text, shown] : cases)
        EXPECT_EQ(redactSecrets(text), shown);
}
