/*
 * Breaks a name into plain lower-case words and tells whether given words occur in it. The
 * constructor derives joined neighbours and the whole text without its leading owner words from
 * those single words, and the query methods only read these. The lists they are given must be
 * lower-case and without accents, like the words themselves. Long words may be found inside
 * others, while short ones need a closer match.
 */
#include "snapshot/copy/privacy/NameWords.h"

#include <QStringTokenizer>

namespace {

constexpr QStringView people
    = u"applicant assignee author beneficiary bill billing buyer child client committer contact creator cust customer "
      "delivery emergency emp employee father guardian guest holder insured member mother nurse owner parent partner "
      "patient payee payer people person principal recipient reporter requester resident reviewer seller sender ship "
      "shipping spouse staff student subscriber teacher tenant updater user usr visitor witness benutzer cliente "
      "gebruiker klant klanten klienci klient kunde kunden kunder mitarbeiter paciente patienten pfleger usuario "
      "utente utilisateur";
/// What has a name of its own, which is nobody's.
constexpr QStringView things = u"category code feature field level menu period plan product reason role tag type";
// Unlike `people`, these are stripped from the front of a name without making it a person's:
// "company_name" leaves "name" with the owner "company", and namePerson() is false.
constexpr QStringView circumstances
    = u"account alt alternate business company created current db first forwarded home host imap initial invoice "
      "last login mailing main new office old other payment personal previous primary private registration remote "
      "secondary signin signup smtp source supplier temporary vendor work";
constexpr QStringView aspects = u"algorithm brand confirmed count enabled format id kind length method provider "
                                "required state status type verified";
constexpr QStringView numbers = u"code no nr num number";
/// Which of several it is, or in which form.
constexpr QStringView variants = u"one two three four five six seven eight nine ten "
                                 "cooked html markdown md plain raw text";
/// They hold other words only by chance.
constexpr QStringView harmless = u"addressable automobile basalt cardboard cardinal cardio context discard hashtag "
                                 "headphone microphone phonetic scorecard secretar tokeniz wildcard";

template <typename Test> bool anyOf(QStringView words, Test test)
{
    // An empty part has to be skipped, since any text contains the empty word. An empty list thus
    // matches nothing.
    for (const QStringView word : qTokenize(words, u' ', Qt::SkipEmptyParts)) {
        if (test(word))
            return true;
    }
    return false;
}

bool isOneOf(QStringView text, QStringView words)
{
    return anyOf(words, [text](QStringView word) { return text == word; });
}

/// Or its plural.
bool isWord(QStringView text, QStringView word)
{
    if (text == word || (text.endsWith(u's') && text.chopped(1) == word))
        return true;
    return (word.endsWith(u's') && text.endsWith(u"es") && text.chopped(2) == word)
        || (word.endsWith(u'y') && text.endsWith(u"ies") && text.chopped(3) == word.chopped(1));
}

bool isAmong(const QStringList &texts, QStringView word)
{
    return std::ranges::any_of(texts, [word](const QString &text) { return isWord(text, word); });
}

/// Of "userIPAddress2": "user", "ip" and "address", and of "Straße" "strasse". At least one, if only an empty one.
QStringList wordsOf(const QString &name)
{
    QString plain = name.normalized(QString::NormalizationForm_KD);
    plain.removeIf([](QChar character) { return character.isMark(); });
    plain.replace(u'\u00DF', "ss");
    QString split;
    for (qsizetype place = 0; place < plain.size(); ++place) {
        const QChar before = place > 0 ? plain[place - 1] : QChar();
        const QChar character = plain[place];
        const QChar after = place + 1 < plain.size() ? plain[place + 1] : QChar();
        // A capital starts a word after a small letter, or as the last of several capitals before
        // a small one, so "IPAddress" gives "IP" and "Address".
        if (character.isUpper() && (before.isLower() || (before.isUpper() && after.isLower())))
            split += ' ';
        split += character.isLetter() ? character : QChar(' ');
    }
    split = split.toLower().replace("licence", "license").replace("template", "format"); // it is no "plate"
    // Runs after lower-casing and before the split, and cuts within words too: "discard_date"
    // keeps only "date", and no "card" is found in it.
    for (const QStringView word : qTokenize(harmless, u' '))
        split.replace(word.toString(), " ");
    // Splitting an empty text gives one empty string, so first() and last() are valid even for a
    // name without letters.
    return split.simplified().split(' ');
}

/// The longest of these that the text starts with and goes on after.
QStringView leadingWord(QStringView text, QStringView words)
{
    QStringView longest;
    for (const QStringView word : qTokenize(words, u' ')) {
        // The word must be shorter than the text, so that something is left: "patient" alone stays
        // as it is.
        if (word.size() > longest.size() && word.size() < text.size() && text.startsWith(word))
            longest = word;
    }
    return longest;
}

}

NameWords::NameWords(const QString &name) : m_words(wordsOf(name))
{
    // Three words give six runs. The last run from each start reaches the end of the name, which
    // makes it the one for `m_lastRuns`.
    for (qsizetype first = 0; first < m_words.size(); ++first) {
        QString run;
        for (const QString &word : m_words.sliced(first))
            m_runs << (run += word);
        m_lastRuns << run;
    }

    m_unowned = m_words.join("");
    // "oldshippingzip" loses "old", then "shipping", and leaves "zip" with the owner "shipping".
    // Each pass shortens the text but never empties it, so the loop ends.
    while (true) {
        const QStringView person = leadingWord(m_unowned, people);
        const QStringView circumstance = leadingWord(m_unowned, circumstances);
        const QStringView owner = person.size() > circumstance.size() ? person : circumstance;
        if (owner.isEmpty())
            break;
        m_owner = owner.toString();
        m_unowned.remove(0, owner.size());
    }
}

bool NameWords::contain(QStringView wanted) const
{
    // Runs are compared whole, and only single words are searched inside: otherwise
    // "universal_type", once joined, would contain "salt".
    return anyOf(wanted, [this](QStringView word) {
        return isAmong(m_runs, word)
            || std::ranges::any_of(m_words, [word](const QString &own) { return own.contains(word); });
    });
}

bool NameWords::include(QStringView wanted) const
{
    // Only to be called when `m_unowned` starts with the word, as sliced() needs. It lets
    // "shippingzipcode" count for "zip".
    const auto isNumberOf = [this](QStringView word) {
        const QStringView rest = QStringView(m_unowned).sliced(word.size());
        return isOneOf(rest, numbers);
    };
    return anyOf(wanted, [&](QStringView word) {
        return isAmong(m_runs, word) || isWord(m_unowned, word) || (m_unowned.startsWith(word) && isNumberOf(word));
    });
}

bool NameWords::endIn(QStringView wanted) const
{
    // In a name of one word the owner is left out, so an ending cannot reach into it. The suffix
    // test below needs words of more than three letters, lest "hotel" end in "tel".
    const QString &last = m_words.size() == 1 ? m_unowned : m_words.last();
    return anyOf(wanted, [&](QStringView word) {
        return isAmong(m_lastRuns, word) || isWord(m_unowned, word)
            || (word.size() > 3 && (last.endsWith(word) || isWord(last.right(word.size() + 1), word)));
    });
}

bool NameWords::namePerson() const { return (m_unowned == u"name" || m_unowned == u"nm") && isOneOf(m_owner, people); }

bool NameWords::endInPeople() const
{
    return anyOf(people, [this](QStringView word) { return isWord(m_words.last(), word); });
}

bool NameWords::endInThings() const
{
    return anyOf(things, [this](QStringView word) { return isWord(m_words.last(), word); });
}

bool NameWords::isName() const { return m_words == QStringList("name"); }

bool NameWords::isIllegible() const
{
    const QString letters = m_words.join("");
    return !letters.isEmpty() && std::ranges::none_of(letters, [](QChar letter) { return letter < u'\x80'; });
}

bool NameWords::endInAspect() const
{
    const QString &last = m_words.last();
    // Only a single word may hide several, as "addressid" does; in "user_paid" the final "id"
    // means nothing. "account" is exempt because it ends in "count".
    const bool mayBeSeveral = m_words.size() == 1 && !last.endsWith("account");
    return anyOf(aspects,
                 [&](QStringView word) { return isWord(last, word) || (mayBeSeveral && last.endsWith(word)); });
}

bool NameWords::isGeneral() const
{
    return m_words.size() == 1
        && (isOneOf(m_words.first(), numbers) || isOneOf(m_words.first(), u"key line url value"));
}

QString NameWords::stem() const
{
    QStringList words = m_words;
    words.removeIf([](const QString &word) { return isOneOf(word, variants); });
    QString stem = words.join("");
    // What a server has made of "bodyHTML".
    if (words.size() == 1) {
        anyOf(variants, [&stem](QStringView variant) {
            // At least three letters must remain, and the first variant that fits ends the search,
            // so only one is cut: "bodyhtml" becomes "body".
            const bool isLast = stem.size() > variant.size() + 2 && stem.endsWith(variant);
            if (isLast)
                stem.chop(variant.size());
            return isLast;
        });
    }
    return stem;
}
