#include "markdown/RawHTML.h"

#include <QHash>
#include <QRegularExpression>
#include <QSet>

using namespace Qt::StringLiterals;

namespace {

constexpr QChar gap(u'\0'); // between two pieces; Markdown lets none through

// As a browser reads them. Neither reaches over a gap.
/// A comment, or a "<" that begins nothing.
constexpr auto noTagPattern = R"(<!--(?:-?>|[^\x00]*?--!?>)|<(?:!(?!--)|\?|/(?![a-zA-Z]))[^>\x00]*+>|<(?![a-zA-Z/!?]))";
constexpr auto tagPattern
    = R"(<(?<end>/?)(?<name>[a-zA-Z][^\s/>\x00]*+))"
      R"((?:[^>=/\x00]++|/(?!>)|=\s*+(?:"[^"\x00]*+"|'[^'\x00]*+'|(?!["'])[^\s>\x00]*+))*+(?<isClosed>/?)>)";

struct Elements {
    QSet<QString> withoutEnd { "area", "base",  "br",   "col",  "embed",  "frame", "hr",
                               "img",  "input", "link", "meta", "source", "track", "wbr" };
    /// They end with the element around them.
    QSet<QString> endedByOthers { "dd", "dt", "li",    "optgroup", "option", "p",     "rp",
                                  "rt", "td", "tbody", "tfoot",    "th",     "thead", "tr" };
    /// Nothing in them is a tag but their own end.
    QSet<QString> ofText { "iframe", "noembed", "noframes", "script", "style", "textarea", "title", "xmp" };
};

struct Element {
    QString name;
    qsizetype begin;
    /// 0 until its closing tag is found.
    qsizetype end = 0;
};

class TagMarker {
public:
    explicit TagMarker(QString html) : m_html(std::move(html)) { }

    QString run()
    {
        static const QRegularExpression noTags(noTagPattern);
        static const QRegularExpression tags(tagPattern);
        for (qsizetype at = 0; (at = m_html.indexOf('<', at)) >= 0;) {
            const auto matchHere = [&](const QRegularExpression &pattern) {
                return pattern.match(m_html, at, QRegularExpression::NormalMatch,
                                     QRegularExpression::AnchorAtOffsetMatchOption
                                         | QRegularExpression::DontCheckSubjectStringMatchOption);
            };
            if (const auto noTag = matchHere(noTags); noTag.hasMatch())
                at = noTag.capturedEnd();
            else if (const auto tag = matchHere(tags); tag.hasMatch())
                at = readTag(tag);
            else
                at = markRestOfPiece(at);
        }
        markOpenElements();
        for (const qsizetype place : std::as_const(m_plain))
            m_html[place] = plainLessThan;
        return m_html;
    }

private:
    /// Gives where to go on.
    qsizetype readTag(const QRegularExpressionMatch &tag)
    {
        const QString name = tag.captured("name").toLower();
        const qsizetype end = tag.capturedEnd();
        const bool isInDrawing = !m_open["svg"].isEmpty() || !m_open["math"].isEmpty();
        if (m_elements.withoutEnd.contains(name) || (isInDrawing && tag.capturedLength("isClosed")))
            return end;
        if (tag.capturedLength("end")) {
            if (m_open[name].isEmpty())
                m_plain.append(tag.capturedStart());
            else
                m_found[m_open[name].takeLast()].end = end;
            return end;
        }
        if (m_elements.ofText.contains(name)) {
            const QString closing = "</" + name + '>';
            const qsizetype closingTag
                = m_withoutClosing.contains(name) ? -1 : m_html.indexOf(closing, end, Qt::CaseInsensitive);
            if (closingTag >= 0)
                return closingTag + closing.size();
            m_withoutClosing.insert(name); // looked for once, however often it is opened
        }
        m_open[name].append(m_found.size());
        m_found.append({ name, tag.capturedStart() });
        return end;
    }

    /// A browser would take all of it for a part of the unfinished tag or comment.
    qsizetype markRestOfPiece(qsizetype begin)
    {
        qsizetype at = begin;
        for (; at < m_html.size() && m_html.at(at) != gap; ++at) {
            if (m_html.at(at) == '<')
                m_plain.append(at);
        }
        return at;
    }

    void markOpenElements()
    {
        qsizetype endOfOthers = 0;
        for (const Element &element : std::as_const(m_found)) {
            endOfOthers = std::max(endOfOthers, element.end);
            const bool endsWithOthers = m_elements.endedByOthers.contains(element.name) && element.begin < endOfOthers;
            if (!element.end && !endsWithOthers)
                m_plain.append(element.begin);
        }
    }

    const Elements m_elements;
    QString m_html;
    /// Where a "<" is to be marked at the end: until then each match holds on to the text, and a change would copy it.
    QList<qsizetype> m_plain;
    QList<Element> m_found;
    /// By their names, those in `m_found` that wait for their closing tag.
    QHash<QString, QList<qsizetype>> m_open;
    QSet<QString> m_withoutClosing;
};

}

QString markEndlessHTML(QString markdown)
{
    static constexpr std::pair<QLatin1StringView, QLatin1StringView> endings[] {
        { "<!--"_L1, "-->"_L1 },          { "<?"_L1, "?>"_L1 },           { "<![CDATA["_L1, "]]>"_L1 },
        { "<script"_L1, "</script>"_L1 }, { "<style"_L1, "</style>"_L1 }, { "<pre"_L1, "</pre>"_L1 },
    };
    for (const auto &[opening, ending] : endings) {
        qsizetype at = std::max<qsizetype>(markdown.lastIndexOf(ending, -1, Qt::CaseInsensitive), 0);
        while ((at = markdown.indexOf(opening, at, Qt::CaseInsensitive)) >= 0)
            markdown[at] = plainLessThan;
    }
    return markdown;
}

QStringList markLonelyTags(const QStringList &pieces) { return TagMarker(pieces.join(gap)).run().split(gap); }
