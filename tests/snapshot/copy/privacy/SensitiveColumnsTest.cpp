/*
 * Checks how private columns are found in a schema and how the rules chosen for them are
 * validated. Each test creates real tables on a PostgreSQL server, so that types, domains,
 * generated columns and foreign keys come from its catalog, and passes the resulting graph to the
 * functions under test. Candidates are mostly flattened into a map from "table.column" to a short
 * text, while the tests of rules turn a failure into its message, where an empty one means
 * acceptance.
 */
#include "SchemaOnServer.h"
#include "snapshot/copy/privacy/PrivacyReview.h"

namespace {

using Rule = SnapshotSanitizationRule;

/// "category rule", or "category review", by "table.column".
QMap<QString, QString> proposals(const QList<SensitiveColumnCandidate> &candidates)
{
    // The category's number picks the word, so this list has to keep the order of the enum's
    // values.
    const QStringList categories { "email",      "personName", "phone",    "postalAddress", "ipAddress", "birthDate",
                                   "credential", "identity",   "freeText", "json",          "unknown" };
    QMap<QString, QString> all;
    for (const SensitiveColumnCandidate &each : candidates) {
        // A column needs an explicit review exactly when the suggestion is to keep it, so the text
        // below can show either "review" or the rule without losing anything.
        EXPECT_EQ(each.requiresExplicitReview, each.suggestedRule == Rule::preserve);
        // The schema is left out of the key, so tables of one name in two schemas would overwrite
        // each other; the tests keep to "public".
        all[each.id.table.name + '.' + each.id.column] = categories[int(each.category)] + ' '
            + (each.requiresExplicitReview ? "review" : rawValue(each.suggestedRule.kind));
    }
    return all;
}

// A telling name can outrank the type: "token" is a credential even as jsonb, where "metadata" is
// only up for review. The type then limits the rule: an email in an array or a timestamp is
// redacted since no fake address fits, and a credential in bit(8) is left to review. The type can
// also clear a column, as it does for a boolean or an enum called after an email.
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
        { "tel_no", "bigint", "phone fakePhone" },
        { "credit_card", "bigint", "identity redact" },
        { "addressLine1", "text", "postalAddress redact" },
        { "zip_ip", "inet", "ipAddress fakeIPAddress" },
        { "dateOfBirth", "date", "birthDate shiftDate" },
        { "passwordHash", "text", "credential redact" },
        { "encrypted_password", "text", "credential redact" },
        { "token", "jsonb", "credential redact" },
        { "metadata", "jsonb", "json review" },
        { "settings", "document", "json review" },
        { "notes", "text", "freeText review" },
        { "preferences", "text", "freeText review" },
        { "words", "tsvector", "unknown review" },
        // By their types.
        { "options", "hstore", "json review" },
        { "page", "xml", "json review" },
        { "measures", "pair", "json review" },
        { "older_measures", "pair[]", "json review" },
        { "place", "point", "json review" },
        { "scan", "bytea", "json review" },
        { "host", "inet", "ipAddress fakeIPAddress" },
        { "hosts", "cidr[]", "ipAddress redact" },
        { "reachable_by", "phone_number", "phone fakePhone" },
        // By a part of the name.
        { "reset_password_token", "text", "credential redact" },
        { "twoFactorSecret", "bytea", "credential redact" },
        { "billing_last_name", "citext", "personName fakeName" },
        { "work_mobile", "text", "phone fakePhone" },
        { "userIPAddress", "inet", "ipAddress fakeIPAddress" },
        { "billing_address", "text", "postalAddress redact" },
        { "otp_backup_codes", "varchar(20)[]", "credential redact" },
        { "address2", "text", "postalAddress redact" },
        { "emails", "text", "email fakeEmail" },
        { "file_hash", "text", "unknown review" },
        { "company_name", "text", "unknown review" },
        { "name", "text", "personName fakeName" },
        { "Contraseña", "text", "credential redact" },
        { "Straße", "text", "postalAddress redact" },
        { "電話番号", "text", "unknown review" },
        // The column could not hold a fake.
        { "cc_email", "varchar(40)[]", "email redact" },
        { "last_email", "timestamptz", "email redact" },
        { "api_key", "bit(8)", "credential review" },
        { "mac_address", "macaddr", "identity redact" },
        { "refresh_token", "timestamp[]", "credential redact" },
        { "contact_email", "inner_mailbox", "email fakeEmail" },
        // Left alone.
        { "receiveMonthlyDigestEmail", "boolean", "" },
        { "email", "channel", "" },
        { "token_count", "integer", "" },
        { "password_changed_at", "timestamptz", "" },
        { "addressID", "text", "" },
        { "compass", "varchar", "" },
        { "discard", "varchar(9)", "" },
        { "search", "tsvector GENERATED ALWAYS AS (to_tsvector('simple', notes)) STORED", "" },
        { "notes_hash", "text GENERATED ALWAYS AS (md5(notes)) STORED", "" },
    };
    QStringList columns;
    // Quotes keep capitals, spaces and letters beyond ASCII as written. The type goes in as raw
    // SQL, which lets a case add a GENERATED clause to it.
    for (const auto &each : cases)
        columns << '"' + each.name + "\" " + each.type;
    // The raw string stops at the first parenthesis followed by a quote, so it ends with the
    // table's opening parenthesis, and the columns and a closing one are appended. Two generated
    // columns are computed from "notes", so that case has to stay in the list.
    const SchemaOnServer server(R"(
        CREATE EXTENSION citext; CREATE DOMAIN mailbox AS citext;
        CREATE DOMAIN short AS varchar(30); CREATE DOMAIN inner_mailbox AS short; CREATE DOMAIN document AS jsonb;
        CREATE EXTENSION hstore; CREATE TYPE pair AS (a int, b text); CREATE DOMAIN phone_number AS text;
        CREATE TYPE channel AS ENUM ('on', 'off');
        CREATE TABLE genres (name text, sort_name text);
        CREATE VIEW contacts AS SELECT '' AS email;
        CREATE TABLE users ()" + columns.join(", ")
                                + ')');

    QMap<QString, QString> found = proposals(detectSensitiveColumns(server.graph, server.tables));
    // Taking an entry that is not there gives an empty text, which is what the cases left alone
    // expect.
    for (const auto &each : cases)
        EXPECT_EQ(found.take("users." + each.name), each.proposal) << each.name;
    // What remains was proposed without a case asking for it. It has to be nothing, which also
    // covers the names of genres and the email column of a view.
    EXPECT_THAT(found.keys(), testing::IsEmpty());
}

// Lets a finding travel over several keys: a.guest refers to b.owner, which refers to c.email as
// part of a composite key, and a.guest also refers to d.login. Referenced tables are created
// first, as the server demands.
constexpr auto chain = R"(
    CREATE TABLE c (email text PRIMARY KEY, tenant int, UNIQUE (tenant, email));
    CREATE TABLE b (owner text PRIMARY KEY, tenant int, FOREIGN KEY (tenant, owner) REFERENCES c (tenant, email));
    CREATE TABLE d (login text PRIMARY KEY);
    CREATE TABLE a (guest text REFERENCES b REFERENCES d, "Zip" text, body text))";

// The group that expects nothing holds near misses: "passport_required" and "card_type" speak of a
// passport or a card without giving its number, and "headphone_model" merely contains "phone".
TEST(SensitiveColumns, AreFoundHoweverTheirNamesAreSpelled)
{
    const struct {
        QString proposal;
        QStringList names;
    } cases[] {
        { "credential redact",
          { "password_hash", "password_salt", "user_pass", "api_key", "remember_token", "session_id", "cvv_code",
            "magic_link", "sess_id", "transaction_key", "activation_code", "usr_pwd", "key_auth", "authorization",
            "contrasena", "wachtwoord" } },
        { "email fakeEmail", { "email_address", "work_email", "email_id", "reply_to", "cust_eml" } },
        { "ipAddress fakeIPAddress", { "last_sign_in_ip", "client_ip_address" } },
        { "phone fakePhone",
          { "phone_number", "emp_work_telephone", "customer_fax", "mobile_no", "tel_no", "telefono_celular" } },
        { "identity redact",
          { "card_number", "credit_card_no", "national_id_number", "passport_number", "tax_id", "customer_ssn",
            "bank_account_number", "driver_license", "drivers_licence", "driving_license", "insurance_no", "tin", "ein",
            "gstin", "siret", "numero_tarjeta", "steuer_id" } },
        { "personName fakeName",
          { "login_id", "user_name", "first_name", "emp_middle_name", "contact_name", "ship_name", "patient_name",
            "nurse_name", "principal_name", "changed_by", "vorname", "nom_famille" } },
        { "postalAddress redact",
          { "address_line_1", "postal_code", "ship_address", "billing_street", "shipping_zip", "line_one", "line_three",
            "home_city", "codigo_postal", "wohnort" } },
        { "freeText review",
          { "bio", "reason", "answer", "cancel_reason", "customer_notes", "raw_request", "last_error", "cooked",
            "payload_json", "csv_lines", "cv_text_version", "config", "url", "uri", "observations" } },
        { "personName review", { "committer", "assignee", "reporter", "creator", "updater" } },
        { "unknown review",
          { "marital_status", "gender", "basic_salary", "avatar_url", "endpoint", "name", "alias", "order_number",
            "attn", "p256dh", "gps_tags", "organization", "ansprechpartner", "empfaenger", "medical_conditions",
            "nationalite" } },
        { "",
          { "passport_required", "email_type", "address_id", "card_type", "card_count", "password_format", "discard",
            "wildcard", "headphone_model", "compass", "capacity", "ownership", "country_code", "sku", "status" } },
    };
    // Turns "address_line_1" into "addressLine1": each round replaces an underscore and the
    // character after it with that character in upper case, until no underscore is found. A digit
    // has no upper case and stays.
    const auto camel = [](QString name) {
        for (qsizetype place = 0; (place = name.indexOf('_')) >= 0;)
            name.replace(place, 2, name.mid(place + 1, 1).toUpper());
        return name;
    };
    // For "user_pass" these give "user_pass", "userPass", "userpass" and "USER_PASS". The third
    // and fourth lose the change of case that marks a word, and the third has no underscore
    // either, yet the proposal must stay the same.
    const QList<std::function<QString(QString)>> spellings { [](const QString &name) { return name; }, camel,
                                                             [](QString name) { return name.remove('_'); },
                                                             [](const QString &name) { return name.toUpper(); } };
    QStringList tables;
    for (const auto &spelled : spellings) {
        QStringList columns;
        for (const auto &each : cases) {
            for (const QString &name : each.names)
                columns << '"' + spelled(name) + "\" text";
        }
        // Each spelling needs its own table, since a single word such as "bio" looks the same in
        // three of them and a table cannot have a column twice. The count of tables so far serves
        // as the number, so it equals the index of the spelling, which the check below relies on.
        tables << QString("CREATE TABLE spelling%1 (%2)").arg(tables.size()).arg(columns.join(", "));
    }
    const SchemaOnServer server(tables.join(';'));

    const QMap<QString, QString> found = proposals(detectSensitiveColumns(server.graph, server.tables));
    for (qsizetype spelling = 0; spelling < spellings.size(); ++spelling) {
        for (const auto &each : cases) {
            for (const QString &name : each.names) {
                const QString column = QString("spelling%1.").arg(spelling) + spellings[spelling](name);
                EXPECT_EQ(found.value(column), each.proposal) << column;
            }
        }
    }
}

// A bare name is left alone in plans and team_role, which describe things, while first_name or
// nickname beside it is still proposed.
TEST(SensitiveColumns, NamesOfThingsAndKeysOfPeopleStayButNothingElseBesideThem)
{
    // Keys are tried from both sides. "patient_ssn" marks the code of patients that it refers to,
    // and "author_email" the account_id of members, because both ends hold the same values.
    // "emailId" and the two "address" columns refer to plain ids, and neither end is marked.
    const SchemaOnServer server(R"(
        CREATE TABLE "User" (id text PRIMARY KEY, email text);
        CREATE TABLE plans (id int PRIMARY KEY, name text, display_name text, "createdBy" text REFERENCES "User");
        CREATE TABLE team_role (name text, first_name text, "lastName" text, full_name text, nickname text);
        CREATE TABLE accounts (ssn text PRIMARY KEY);
        CREATE TABLE bookings (account text REFERENCES accounts);
        CREATE TABLE patients (code text PRIMARY KEY);
        CREATE TABLE mails (id text PRIMARY KEY);
        CREATE TABLE visits (patient_ssn text REFERENCES patients, "emailId" text REFERENCES mails,
                             address text REFERENCES mails, file text REFERENCES mails);
        CREATE TABLE sims (number text PRIMARY KEY);
        CREATE TABLE calls (phone_number text REFERENCES sims);
        CREATE TABLE places (place_id int PRIMARY KEY);
        CREATE TABLE members (account_id text PRIMARY KEY);
        CREATE TABLE posts (author_email text REFERENCES members, address int REFERENCES places))");
    // Comparing the whole map makes absence count: a column not listed here, such as
    // plans.createdBy, must have no proposal.
    EXPECT_EQ(proposals(detectSensitiveColumns(server.graph, server.tables)),
              (QMap<QString, QString> { { "User.email", "email fakeEmail" },
                                        { "team_role.first_name", "personName fakeName" },
                                        { "team_role.lastName", "personName fakeName" },
                                        { "team_role.full_name", "personName fakeName" },
                                        { "team_role.nickname", "personName fakeName" },
                                        { "accounts.ssn", "identity redact" },
                                        { "bookings.account", "identity redact" },
                                        { "patients.code", "identity redact" },
                                        { "visits.patient_ssn", "identity redact" },
                                        { "sims.number", "phone fakePhone" },
                                        { "calls.phone_number", "phone fakePhone" },
                                        { "members.account_id", "email fakeEmail" },
                                        { "posts.author_email", "email fakeEmail" } }));
}

// One column name changes its meaning with the table: "number" is a phone number in phone_numbers,
// an identity in Passports and part of an address in houses, and "code" is a credential in
// invitations but nothing in blog_posts.
TEST(SensitiveColumns, AreAlsoKnownByTheirTableAndByTheColumnsThatTheyGoWith)
{
    // Here warnings and sirens have the same text columns, but only warnings refers to students,
    // and only its name is put up for review.
    const SchemaOnServer server(R"(
        CREATE TABLE phone_numbers (id int, number bigint, value text, kind text);
        CREATE TABLE "Passports" (id int, "number" text);
        CREATE TABLE api_keys (id int, key text, created_at timestamptz);
        CREATE TABLE email_templates (key text);
        CREATE TABLE comments (body_html text, body_markdown text, "bodyPlain" text, bodyraw text, locale text);
        CREATE TABLE addresses (line1 text, line2 text, line_count int);
        CREATE TABLE invitations (id int, code text, purpose text);
        CREATE TABLE blog_posts (code text);
        CREATE TABLE houses (number text);
        CREATE TABLE visits (mood varchar(9), tobacco text, "user" varchar, checkedby varchar);
        CREATE TABLE students (id int PRIMARY KEY);
        CREATE TABLE warnings (student int REFERENCES students, name text, colour text);
        CREATE TABLE sirens (name text, colour text))");
    EXPECT_EQ(proposals(detectSensitiveColumns(server.graph, server.tables)),
              (QMap<QString, QString> { { "phone_numbers.number", "phone fakePhone" },
                                        { "phone_numbers.value", "phone fakePhone" },
                                        { "Passports.number", "identity redact" },
                                        { "api_keys.key", "credential redact" },
                                        { "comments.body_html", "freeText review" },
                                        { "comments.body_markdown", "freeText review" },
                                        { "comments.bodyPlain", "freeText review" },
                                        { "comments.bodyraw", "freeText review" },
                                        { "addresses.line1", "postalAddress redact" },
                                        { "addresses.line2", "postalAddress redact" },
                                        { "invitations.code", "credential redact" },
                                        { "houses.number", "postalAddress redact" },
                                        { "visits.tobacco", "freeText review" },
                                        { "visits.user", "personName review" },
                                        { "visits.checkedby", "personName review" },
                                        { "warnings.name", "unknown review" } }));
}

TEST(SensitiveColumns, AreFollowedByTheOthersWithWhatCanTellMostFirst)
{
    // The expected order runs from unlimited text over an array of text and a short varchar to the
    // flag, the timestamp and the numbers, and ends with the ids.
    const SchemaOnServer server(R"(
        CREATE TABLE b (id int PRIMARY KEY, slug text, at timestamptz, other_id int, code varchar(9), scores int[]);
        CREATE TABLE a (id text PRIMARY KEY, b int REFERENCES b, is_new boolean, region text, tags text[], key uuid,
                        matrix_user_id text))");
    QStringList columns;
    // Drops the seven characters of "public.", so "public.b.slug" becomes "b.slug".
    for (const SensitiveColumnCandidate &each : unsuspectedColumns(server.graph, server.tables, {}))
        columns << each.id.description().sliced(7) + (isID(server.graph, each.id) ? " is an id" : "");
    // The ending of a name does not make an id: matrix_user_id is text without a foreign key and
    // comes first, whereas the uuid "key" is among the ids.
    EXPECT_EQ(columns.join(", "),
              "a.matrix_user_id, a.region, b.slug, a.tags, b.code, a.is_new, b.at, b.scores, "
              "a.b is an id, a.id is an id, a.key is an id, b.id is an id, b.other_id is an id");
}

TEST(SensitiveColumns, SpreadAlongForeignKeysInBothDirections)
{
    const SchemaOnServer server(chain);
    // Only d and a are asked about, yet the trail runs through the other two tables: c.email marks
    // b.owner, which marks a.guest, which marks d.login. Tables outside the set lend their
    // evidence without being listed themselves.
    const auto candidates = detectSensitiveColumns(server.graph, { publicTable("d"), publicTable("a") });

    QStringList lines;
    for (const SensitiveColumnCandidate &each : candidates)
        lines << each.id.description() + ": " + each.reason;
    // Each reason names the neighbour on the trail and not its far end. Capitals sort before small
    // letters, which puts Zip ahead of body and guest.
    EXPECT_THAT(lines,
                testing::ElementsAre("public.a.Zip: Column name looks like a postal address.", testing::_,
                                     "public.a.guest: Related by foreign key to sensitive column public.b.owner.",
                                     "public.d.login: Related by foreign key to sensitive column public.a.guest."));
    // The rule has come over three keys from c.email.
    EXPECT_EQ(proposals(candidates).value("d.login"), "email fakeEmail");
}

TEST(PrivacyReview, LetsNoProposedColumnPassWithoutADecision)
{
    const SchemaOnServer server(chain);
    const auto candidates = detectSensitiveColumns(server.graph, { publicTable("a") });
    // Only the rule for body varies. Its suggestion is itself to preserve, pending a review, so
    // plain preserve is no answer to it, whereas for guest, which was offered a fake, the same
    // rule counts as a decision.
    const auto failureWith = [&](Rule body) {
        const SnapshotSanitizationRules rules { { { publicTable("a"), "Zip" }, Rule::redact },
                                                { { publicTable("a"), "guest" }, Rule::preserve },
                                                { { publicTable("a"), "body" }, body } };
        return failureOf([&] { validatePrivacyReview(candidates, rules); });
    };

    EXPECT_EQ(failureOf([&] { validatePrivacyReview(candidates, {}); }),
              "Privacy review is incomplete for: public.a.Zip, public.a.body, public.a.guest.");
    EXPECT_EQ(failureWith(Rule::preserve), "Privacy review is incomplete for: public.a.body.");
    // Declaring the text safe settles the review, and so does a rule that removes it, as below.
    EXPECT_EQ(failureWith(Rule::safeToPreserve), "");
    EXPECT_EQ(failureWith(Rule::null), "");
}

TEST(PrivacyReview, WantsOneRuleAtBothEndsOfAForeignKey)
{
    const SchemaOnServer server(chain);
    // No rule is ever given for a.guest or d.login, so when all tables are planned these two take
    // part without one.
    const auto failureWith = [&](Rule owner, Rule email, const QSet<SnapshotTableID> &planned) {
        const SnapshotSanitizationRules rules { { { publicTable("b"), "owner" }, owner },
                                                { { publicTable("c"), "email" }, email } };
        return failureOf([&] { validateRelatedColumnRules(server.graph.relationships, planned, rules); });
    };
    const QSet<SnapshotTableID> both { publicTable("b"), publicTable("c") };
    const QString mismatch = "Related FK columns must use the same sanitization rule: ";

    EXPECT_EQ(failureWith(Rule::fakeEmail, Rule::fakeEmail, both), "");
    // Both rules leave values as they are, so the two ends still match, and the columns without a
    // rule go with them.
    EXPECT_EQ(failureWith(Rule::preserve, Rule::safeToPreserve, server.tables), "");
    // The same kind of rule is not enough: with different texts the two columns would no longer
    // join.
    EXPECT_EQ(failureWith({ Rule::placeholder, "x" }, { Rule::placeholder, "y" }, both),
              mismatch + "public.b.owner, public.c.email.");
    // With all tables planned, a.guest is at odds with b.owner because it has no rule. d.login is
    // not named: it has none either and so agrees with a.guest.
    EXPECT_EQ(failureWith(Rule::redact, Rule::fakeEmail, server.tables),
              mismatch + "public.a.guest, public.b.owner, public.c.email.");
}

}

// The server computes full_name and accepts no value for it, so a substitute can only come about
// by replacing the columns that it is made from.
TEST(PrivacyReview, AGeneratedColumnIsReplacedOnlyWithAllThatIsPrivateInIt)
{
    const SchemaOnServer server(R"(CREATE TABLE people (id int PRIMARY KEY, prename text, fam text, titled boolean,
        full_name text GENERATED ALWAYS AS (CASE WHEN titled THEN 'Dr. ' ELSE '' END || prename || ' ' || fam) STORED))");
    const auto candidates = detectSensitiveColumns(server.graph, server.tables);
    // The columns are named in the order of the expression, where titled precedes prename and fam,
    // and not in that of the table. It is blamed only in the last case, where neither of the
    // others is replaced.
    const QString refusal = "Cannot safely sanitize public.people.full_name: "
                            "the server computes it from columns that are kept (%1).";
    const struct {
        Rule prename, fam, fullName;
        QString failure;
    } cases[] {
        { Rule::redact, Rule::redact, Rule::fakeName, "" },
        { Rule::redact, Rule::safeToPreserve, Rule::fakeName, "" }, // nothing but the full name speaks against it
        { Rule::safeToPreserve, Rule::redact, Rule::fakeName, refusal.arg("prename") },
        { Rule::redact, Rule::safeToPreserve, Rule::safeToPreserve, "" },
        { Rule::safeToPreserve, Rule::safeToPreserve, Rule::fakeName, refusal.arg("titled, prename, fam") },
    };
    for (const auto &[prename, fam, fullName, failure] : cases) {
        const SnapshotSanitizationRules rules { { { publicTable("people"), "prename" }, prename },
                                                { { publicTable("people"), "fam" }, fam },
                                                { { publicTable("people"), "full_name" }, fullName } };
        // Keeping fam is accepted while prename is replaced, but not the reverse, so the outcome
        // depends on the candidates as well as on the rules. A full_name that is itself declared
        // safe makes no demand on its sources.
        EXPECT_EQ(failureOf([&] { validateGeneratedColumnRules(server.graph, server.tables, candidates, rules); }),
                  failure);
    }
}
