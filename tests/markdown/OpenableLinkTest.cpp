/*
 * Checks that openableLink lets through https and mailto addresses and gives an empty URL for
 * files, scripts, other schemes and a web address without a host. A mailto link loses its attach
 * parameter.
 */
#include "markdown/OpenableLink.h"

#include "support/Testing.h"

TEST(OpenableLink, LeadsToWebPagesAndToMailWithoutAttachmentsOnly)
{
    const std::pair<const char *, const char *> cases[] {
        { "https://example.org/x?y#z", "https://example.org/x?y#z" },
        { "mailto:me@example.org", "mailto:me@example.org" },
        { "MAILTO:me@example.org?attach=/etc/passwd", "mailto:me@example.org" },
        { "file:///etc/passwd", "" },
        { "/bin/sh", "" },
        { "http:///etc/passwd", "" },
        { "ssh://host", "" },
        { "javascript:alert(1)", "" },
    };
    for (const auto &[address, opened] : cases)
        EXPECT_EQ(openableLink(address).toString(), opened);
}
