#include "SchemaOnServer.h"
#include "snapshot/copy/privacy/PrivacyReview.h"

namespace {

using Rule = SnapshotSanitizationRule;

/// "category rule", or "category review", by "table.column".
QMap<QString, QString> proposals(const QList<SensitiveColumnCandidate> &candidates)
{
    const QStringList categories { "email",     "personName", "phone",    "postalAddress", "ipAddress",
                                   "birthDate", "credential", "freeText", "json",          "unknown" };
    QMap<QString, QString> all;
    for (const SensitiveColumnCandidate &each : candidates) {
        EXPECT_EQ(each.requiresExplicitReview, each.suggestedRule == Rule::preserve);
        all[each.id.table.name + '.' + each.id.column] = categories[int(each.category)] + ' '
            + (each.requiresExplicitReview ? "review" : rawValue(each.suggestedRule.kind));
    }
    return all;
}

TEST(SensitiveColumns, AreProposedByNameAndType)
{
    const struct {
        QString name, type, proposal;
    } cases[] {
        { "E-Mail", "text", "email fakeEmail" },
        { "user email", "varchar(40)", "email fakeEmail" },
        { "login_email", "mailbox", "email fakeEmail" },
        { "firstName", "text", "personName fakeName" },
        { "home_phone", "bigint", "phone fakePhone" },
        { "zipCode", "integer", "postalAddress redact" },
        { "addressLine1", "text", "postalAddress redact" },
        { "zip_ip", "inet", "ipAddress fakeIPAddress" },
        { "dateOfBirth", "date", "birthDate shiftDate" },
        { "passwordHash", "text", "credential redact" },
        { "encrypted_password", "text", "credential redact" },
        { "token", "jsonb", "credential redact" },
        { "metadata", "jsonb", "json review" },
        { "settings", "document", "json review" },
        { "notes", "text", "freeText review" },
        { "words", "tsvector", "unknown review" },
        // By a part of the name.
        { "reset_password_token", "text", "credential redact" },
        { "twoFactorSecret", "bytea", "credential redact" },
        { "billing_last_name", "citext", "personName fakeName" },
        { "work_mobile", "text", "phone fakePhone" },
        { "userIPAddress", "inet", "ipAddress fakeIPAddress" },
        { "billing_address", "text", "postalAddress redact" },
        { "otp_backup_codes", "varchar(20)[]", "unknown review" },
        { "address2", "text", "unknown review" },
        { "emails", "text", "unknown review" },
        { "username", "text", "unknown review" },
        { "cardNumber", "text", "unknown review" },
        { "ssn", "varchar(11)", "unknown review" },
        { "company_name", "text", "unknown review" },
        // The column could not hold a fake.
        { "cc_email", "varchar(40)[]", "email redact" },
        { "last_email", "timestamptz", "email redact" },
        { "api_key", "bit(8)", "credential review" },
        { "refresh_token", "timestamp[]", "credential review" },
        { "contact_email", "inner_mailbox", "email fakeEmail" },
        // Left alone.
        { "receiveMonthlyDigestEmail", "boolean", "" },
        { "email", "channel", "" },
        { "token_count", "integer", "" },
        { "password_changed_at", "timestamptz", "" },
        { "addressID", "text", "" },
        { "compass", "text", "" },
        { "discard", "text", "" },
        { "search", "tsvector GENERATED ALWAYS AS (to_tsvector('simple', notes)) STORED", "" },
        { "notes_hash", "text GENERATED ALWAYS AS (md5(notes)) STORED", "" },
    };
    QStringList columns;
    for (const auto &each : cases)
        columns << '"' + each.name + "\" " + each.type;
    const SchemaOnServer server(R"(
        CREATE EXTENSION citext; CREATE DOMAIN mailbox AS citext;
        CREATE DOMAIN short AS varchar(30); CREATE DOMAIN inner_mailbox AS short; CREATE DOMAIN document AS jsonb;
        CREATE TYPE channel AS ENUM ('on', 'off');
        CREATE TABLE genres (name text, sort_name text);
        CREATE VIEW contacts AS SELECT '' AS email;
        CREATE TABLE users ()" + columns.join(", ")
                                + ')');

    QMap<QString, QString> found = proposals(detectSensitiveColumns(server.graph, server.tables));
    for (const auto &each : cases)
        EXPECT_EQ(found.take("users." + each.name), each.proposal) << each.name;
    EXPECT_THAT(found.keys(), testing::IsEmpty());
}

constexpr auto chain = R"(
    CREATE TABLE c (email text PRIMARY KEY, tenant int, UNIQUE (tenant, email));
    CREATE TABLE b (owner text PRIMARY KEY, tenant int, FOREIGN KEY (tenant, owner) REFERENCES c (tenant, email));
    CREATE TABLE d (login text PRIMARY KEY);
    CREATE TABLE a (guest text REFERENCES b REFERENCES d, "Zip" text, body text))";

TEST(SensitiveColumns, SpreadAlongForeignKeysInBothDirections)
{
    const SchemaOnServer server(chain);
    const auto candidates = detectSensitiveColumns(server.graph, { publicTable("d"), publicTable("a") });

    QStringList lines;
    for (const SensitiveColumnCandidate &each : candidates)
        lines << each.id.description() + ": " + each.reason;
    EXPECT_THAT(lines,
                testing::ElementsAre("public.a.Zip: Column name looks like a postal address.", testing::_,
                                     "public.a.guest: Related by foreign key to sensitive column public.b.owner.",
                                     "public.d.login: Related by foreign key to sensitive column public.a.guest."));
    EXPECT_EQ(proposals(candidates).value("d.login"), "email fakeEmail");
}

TEST(PrivacyReview, LetsNoProposedColumnPassWithoutADecision)
{
    const SchemaOnServer server(chain);
    const auto candidates = detectSensitiveColumns(server.graph, { publicTable("a") });
    const auto failureWith = [&](Rule body) {
        const SnapshotSanitizationRules rules { { { publicTable("a"), "Zip" }, Rule::redact },
                                                { { publicTable("a"), "guest" }, Rule::preserve },
                                                { { publicTable("a"), "body" }, body } };
        return failureOf([&] { validatePrivacyReview(candidates, rules); });
    };

    EXPECT_EQ(failureOf([&] { validatePrivacyReview(candidates, {}); }),
              "Privacy review is incomplete for: public.a.Zip, public.a.body, public.a.guest.");
    EXPECT_EQ(failureWith(Rule::preserve), "Privacy review is incomplete for: public.a.body.");
    EXPECT_EQ(failureWith(Rule::safeToPreserve), "");
    EXPECT_EQ(failureWith(Rule::null), "");
}

TEST(PrivacyReview, WantsOneRuleAtBothEndsOfAForeignKey)
{
    const SchemaOnServer server(chain);
    const auto failureWith = [&](Rule owner, Rule email, const QSet<SnapshotTableID> &planned) {
        const SnapshotSanitizationRules rules { { { publicTable("b"), "owner" }, owner },
                                                { { publicTable("c"), "email" }, email } };
        return failureOf([&] { validateRelatedColumnRules(server.graph.relationships, planned, rules); });
    };
    const QSet<SnapshotTableID> both { publicTable("b"), publicTable("c") };
    const QString mismatch = "Related FK columns must use the same sanitization rule: ";

    EXPECT_EQ(failureWith(Rule::fakeEmail, Rule::fakeEmail, both), "");
    EXPECT_EQ(failureWith(Rule::preserve, Rule::safeToPreserve, server.tables), "");
    EXPECT_EQ(failureWith({ Rule::placeholder, "x" }, { Rule::placeholder, "y" }, both),
              mismatch + "public.b.owner, public.c.email.");
    EXPECT_EQ(failureWith(Rule::redact, Rule::fakeEmail, server.tables),
              mismatch + "public.a.guest, public.b.owner, public.c.email.");
}

}
