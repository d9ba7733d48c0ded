#pragma once

#include "model/DatabaseType.h"

#include <QTimer>
#include <vector>

class QPlainTextEdit;

/// The text around the caret: all of a short one, and some pages to either side in a long one.
struct Excerpt {
    QString text;
    /// Counted in `text`.
    qsizetype caret = 0;
    /// The character before the caret belongs to a literal, a quoted name or a comment.
    bool isVerbatim = false;

    QStringView beforeCaret() const { return QStringView(text).first(caret); }
};

/// Reads excerpts in a time that does not grow with the text. Whether the caret stands in a literal depends on all
/// that comes before it, so the reader remembers places from which it can read on, and starts from the nearest.
class ExcerptReader final : public QObject {
    Q_OBJECT
public:
    ExcerptReader(QPlainTextEdit *view, DatabaseType dialect);

    void setDialect(DatabaseType dialect);
    Excerpt read();

private:
    struct SafePlace {
        int position = 0;
        /// The beginning of the very long literal or comment that the place lies in; mostly it lies in none.
        QString lead;
    };

    int wantedStart() const;
    /// Towards the caret; false when it is near enough.
    bool addSafePlace();

    QPlainTextEdit *m_view;
    DatabaseType m_dialect;
    std::vector<SafePlace> m_safePlaces { SafePlace() };
    /// After a paste or a jump, closes the distance between events, so that the next keystroke need not.
    QTimer m_catchUp;
};
