#include "snapshot/copy/privacy/SensitiveColumns.h"

#include "snapshot/copy/privacy/RelatedColumns.h"
#include "snapshot/copy/privacy/SnapshotColumnType.h"

namespace {

using Category = SensitiveDataCategory;
using Rule = SnapshotSanitizationRule;
using Type = SnapshotColumnType;
using Names = std::initializer_list<QStringView>;
using Candidates = QHash<SnapshotColumnID, SensitiveColumnCandidate>;

const Names credentialNames { u"password",        u"passwd",
                              u"password_hash",   u"token",
                              u"access_token",    u"refresh_token",
                              u"auth_token",      u"bearer_token",
                              u"session_token",   u"jwt",
                              u"api_key",         u"apikey",
                              u"secret",          u"private_key",
                              u"client_secret",   u"encrypted_password",
                              u"password_digest", u"hashed_password" };
const Names emailNames { u"email", u"email_address", u"e_mail", u"recovery_email", u"contact_email" };
const Names personNames { u"first_name", u"last_name",   u"full_name", u"display_name",
                          u"given_name", u"family_name", u"surname" };
const Names phoneNames { u"phone", u"phone_number", u"mobile", u"mobile_number", u"telephone", u"tel" };
const Names addressNames { u"address",        u"street",   u"street_address", u"address_line_1",
                           u"address_line_2", u"postcode", u"postal_code",    u"zip",
                           u"zipcode" };
const Names ipNames { u"ip", u"ip_address", u"last_ip", u"remote_ip", u"client_ip" };
const Names birthDateNames { u"birth_date", u"birthdate", u"date_of_birth", u"dob", u"birthday" };
const Names freeTextNames { u"notes",   u"note",     u"message", u"body",    u"description",
                            u"comment", u"comments", u"content", u"metadata" };
const Names suspiciousWords { u"password", u"pass",     u"secret",    u"secrets",    u"token",    u"salt",    u"otp",
                              u"hash",     u"hashed",   u"encrypted", u"ciphertext", u"hmac",     u"backup",  u"email",
                              u"emails",   u"phone",    u"fax",       u"firstname",  u"lastname", u"address", u"pwd",
                              u"ssn",      u"passport", u"iban",      u"card",       u"cvv" };

/// What a column looks like. Where it suggests `preserve`, the user has to decide.
struct Finding {
    Category category;
    Rule::Kind rule;
    const char *reason;
};

constexpr Finding credential { Category::credential, Rule::redact,
                               "Column name looks like a credential or secret and should not be copied verbatim." };
constexpr Finding email { Category::email, Rule::fakeEmail, "Column name looks like an email address." };
constexpr Finding personName { Category::personName, Rule::fakeName, "Column name looks like a person's name." };
constexpr Finding phone { Category::phone, Rule::fakePhone, "Column name looks like a telephone number." };
constexpr Finding postalAddress { Category::postalAddress, Rule::redact, "Column name looks like a postal address." };
constexpr Finding ipAddress { Category::ipAddress, Rule::fakeIPAddress, "Column name looks like an IP address." };
constexpr Finding birthDate { Category::birthDate, Rule::shiftDate, "Column name looks like a date of birth." };
constexpr Finding jsonDocument {
    Category::json, Rule::preserve,
    "JSON can contain nested personal or secret values that column-name heuristics cannot exhaustively classify."
};
constexpr Finding freeText {
    Category::freeText, Rule::preserve,
    "Free-form text can contain personal data that cannot be safely inferred from schema metadata alone."
};
constexpr Finding searchVector { Category::unknown, Rule::preserve,
                                 "A search vector keeps the words of the text it was made from." };
constexpr Finding suspiciousName { Category::unknown, Rule::preserve, "Column name suggests personal or secret data." };
constexpr Finding nameOfContact { Category::unknown, Rule::preserve,
                                  "A name beside an email address or telephone number may be a person's." };

/// "userIPAddress2" is "user_IP_Address_2".
QString splitIntoWords(const QString &name)
{
    QString split;
    for (qsizetype place = 0; place < name.size(); ++place) {
        const QChar before = place > 0 ? name[place - 1] : QChar();
        const QChar character = name[place];
        const QChar after = place + 1 < name.size() ? name[place + 1] : QChar();
        const bool isHump
            = character.isUpper() && (before.isLower() || before.isDigit() || (before.isUpper() && after.isLower()));
        if (isHump || (character.isDigit() && before.isLetter()))
            split += '_';
        split += character;
    }
    return split;
}

/// Matches in either of two spellings: "passwordHash" is known only when split, "zipCode" only when not.
class ColumnName {
public:
    explicit ColumnName(QString name)
    {
        name.replace('-', '_').replace(' ', '_');
        m_spellings = { name.toLower(), splitIntoWords(name).toLower() };
    }

    bool isOneOf(Names names) const
    {
        return matches(names, [](QStringView spelling, QStringView name) { return spelling == name; });
    }

    /// After a "_".
    bool endsIn(Names names) const
    {
        return matches(names, [](QStringView spelling, QStringView name) {
            return spelling.endsWith(name) && spelling.chopped(name.size()).endsWith('_');
        });
    }

    bool hasWord(Names words) const
    {
        return matches(words, [](QStringView spelling, QStringView word) {
            return spelling.contains(word) && spelling.split('_').contains(word);
        });
    }

private:
    bool matches(Names names, bool (*test)(QStringView spelling, QStringView name)) const
    {
        return std::ranges::any_of(
            names, [&](QStringView name) { return test(m_spellings[0], name) || test(m_spellings[1], name); });
    }

    std::array<QString, 2> m_spellings;
};

/// These hold nothing but what the schema itself spells out.
bool hasFixedValues(const Type &type) { return type.family == Type::enumeration || type.is(Type::boolean); }

const Finding *findByWholeName(const ColumnName &name)
{
    if (name.isOneOf(credentialNames))
        return &credential;
    if (name.isOneOf(emailNames) || name.endsIn({ u"email" }))
        return &email;
    if (name.isOneOf(personNames))
        return &personName;
    if (name.isOneOf(phoneNames) || name.endsIn({ u"phone" }))
        return &phone;
    if (name.isOneOf(addressNames))
        return &postalAddress;
    if (name.isOneOf(ipNames) || name.endsIn({ u"ip" }))
        return &ipAddress;
    return name.isOneOf(birthDateNames) ? &birthDate : nullptr;
}

const Finding *findByPartOfName(const ColumnName &name)
{
    if (name.endsIn(credentialNames))
        return &credential;
    if (name.endsIn(personNames))
        return &personName;
    if (name.endsIn(phoneNames))
        return &phone;
    if (name.endsIn(ipNames))
        return &ipAddress;
    if (name.endsIn(addressNames))
        return &postalAddress;
    if (name.endsIn({ u"id" }))
        return nullptr;
    if (name.hasWord(suspiciousWords))
        return &suspiciousName;
    return name.isOneOf({ u"name", u"username" }) || name.endsIn({ u"name" }) ? &nameOfContact : nullptr;
}

const Finding *classifySensitiveColumn(const ColumnDefinition &column, const Type &type)
{
    if (hasFixedValues(type))
        return nullptr;
    const ColumnName name(column.name);
    if (const Finding *finding = findByWholeName(name))
        return finding;
    if (type.family == Type::json || type.name.contains("json"))
        return &jsonDocument;
    if (name.isOneOf(freeTextNames))
        return &freeText;
    if (column.generation)
        return nullptr;
    if (type.is(Type::tsvector))
        return &searchVector;
    // A part of a name says little about a number or a time: "token_count", "password_changed_at".
    const bool canHoldWords = type.family == Type::text || type.is(Type::bytea) || type.is(Type::network);
    return canHoldWords ? findByPartOfName(name) : nullptr;
}

Rule::Kind suggestedRule(const Finding &finding, const Type &type)
{
    if (finding.rule != Rule::redact && type.allows(finding.rule))
        return finding.rule;
    return type.canBeRedacted() ? Rule::redact : Rule::preserve;
}

void addDirectCandidates(Candidates &candidates, const TableInfo &table)
{
    QList<SensitiveColumnCandidate> names;
    bool holdsContacts = false;
    for (const ColumnDefinition &column : table.columns) {
        const Type type(column);
        const Finding *finding = classifySensitiveColumn(column, type);
        if (!finding)
            continue;
        const Rule::Kind rule = suggestedRule(*finding, type);
        const SensitiveColumnCandidate candidate {
            .id = { snapshotTableID(table), column.name },
            .category = finding->category,
            .suggestedRule = rule,
            .requiresExplicitReview = rule == Rule::preserve,
            .reason = finding->reason + QString(type.canBeRedacted() ? "" : " Its type cannot be redacted."),
        };
        holdsContacts |= finding == &email || finding == &phone;
        if (finding == &nameOfContact)
            names.append(candidate);
        else
            candidates.insert(candidate.id, candidate);
    }
    if (!holdsContacts)
        return;
    for (const SensitiveColumnCandidate &name : names)
        candidates.insert(name.id, name);
}

/// No rule reaches a generated column: the copy's server computes it anew, so what it is made of needs the review.
void addInputsOfGeneratedCandidates(Candidates &candidates, const TableInfo &table)
{
    for (const ColumnDefinition &column : table.columns) {
        const SnapshotColumnID generated { snapshotTableID(table), column.name };
        if (!candidates.contains(generated))
            continue;
        for (const QString &name : columnsComputedFrom(table, column)) {
            const SnapshotColumnID input { generated.table, name };
            if (candidates.contains(input) || hasFixedValues(Type(*table.column(name))))
                continue;
            candidates.insert(input,
                              { .id = input,
                                .requiresExplicitReview = true,
                                .reason = "Sensitive column " + generated.description() + " is computed from it." });
        }
    }
}

void spreadAlongForeignKeys(Candidates &candidates, const SchemaRelationshipGraph &graph)
{
    const auto spread = [&](const SnapshotColumnID &from, const SnapshotColumnID &to) {
        if (!candidates.contains(from) || candidates.contains(to))
            return false;
        const ColumnDefinition *column = graph.tables.find(to.table)->column(to.column);
        if (!column || hasFixedValues(Type(*column)))
            return false;
        SensitiveColumnCandidate related = candidates.value(from);
        related.id = to;
        related.reason = "Related by foreign key to sensitive column " + from.description() + '.';
        candidates.insert(to, related);
        return true;
    };
    const QList<RelatedColumns> pairs = relatedColumns(graph.relationships);
    for (bool hasGrown = true; hasGrown;) {
        hasGrown = false;
        for (const auto &[source, referenced] : pairs)
            hasGrown |= spread(source, referenced) || spread(referenced, source);
    }
}

}

QList<SensitiveColumnCandidate> detectSensitiveColumns(const SchemaRelationshipGraph &graph,
                                                       const QSet<SnapshotTableID> &plannedTables)
{
    // A finding can reach a planned table through others that are not.
    Candidates candidates;
    for (const TableInfo &table : graph.tables) {
        addDirectCandidates(candidates, table);
        addInputsOfGeneratedCandidates(candidates, table);
    }
    spreadAlongForeignKeys(candidates, graph);

    QList<SensitiveColumnCandidate> planned = candidates.values();
    planned.removeIf([&](const auto &candidate) { return !plannedTables.contains(candidate.id.table); });
    std::ranges::sort(planned, &SnapshotColumnID::isListedBefore, &SensitiveColumnCandidate::id);
    return planned;
}
