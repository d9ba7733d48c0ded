#pragma once

#include <QStringList>

/// The words in the name of a column, a table or a type, so that "card_number", "cardNumber", "CARD NUMBER 2" and
/// "cardnumber" are found alike. The last is what a server makes of most names, and it does not show where a word ends.
class NameWords {
public:
    explicit NameWords(const QString &name);

    // Each takes words in lower case, separated by blanks, and tells whether one of them is there. "cardnumber" also
    // stands for two words, and each word for its plural.

    /// Anywhere, even within a word.
    bool contain(QStringView wanted) const;
    /// For short ones, which chance puts into others: they stand alone, or after words that say whose they are, as in
    /// "shippingzip".
    bool include(QStringView wanted) const;
    bool endIn(QStringView wanted) const;

    /// "shipname", "patient_name"
    bool namePerson() const;
    /// "customers", "tbl_patient"
    bool endInPeople() const;
    /// "subscription_plans", "products"
    bool endInThings() const;
    /// "name" itself, which in "customers" is a person's
    bool isName() const;
    /// In a script in which no word is known here.
    bool isIllegible() const;
    /// "card_type" holds no card, and "addressid" no address.
    bool endInAspect() const;
    /// "number" or "key", which says nothing without the table's name, as in "passports".
    bool isGeneral() const;
    /// Without the words for a number or a form: "body" of "body_html", and "line" of "line1" and "line_two".
    QString stem() const;

private:
    QStringList m_words;
    /// The words that stand side by side, joined: of "a_b_c" also "ab", "bc" and "abc".
    QStringList m_runs;
    QStringList m_lastRuns;
    /// All, joined, but for the first ones, which say whose it is. The last of those is `m_owner`.
    QString m_unowned;
    QString m_owner;
};
