#pragma once

#include <QLockFile>
#include <QObject>
#include <QUrl>

/// Plays the user's web browser for as long as it lives. The ports to which a sign-in returns are fixed, so there is
/// one at a time on the machine.
class Browser final : public QObject {
    Q_OBJECT
public:
    Browser();
    ~Browser() override;

    /// Waits until the program opens a page, and gives it once. Throws when none comes.
    QUrl takePage();
    bool hasPage() const { return !m_pages.isEmpty(); }

    /// Where the page sends the browser next.
    static QUrl redirectOf(const QUrl &page);
    /// What the page says; empty when it cannot be reached.
    static QString visit(const QUrl &page);
    /// Takes the page of a sign-in and follows it back to the program.
    QString signIn() { return visit(redirectOf(takePage())); }

public slots:
    void open(const QUrl &page) { m_pages << page; }

private:
    QLockFile m_turn;
    QList<QUrl> m_pages;
};
