#pragma once

#include <QStringList>

/// While it lives, the login shell finds only the stand-ins made here, never an AI program of the machine.
class StandInAI {
public:
    StandInAI();
    ~StandInAI();

    /// Where the programs lie. They run there too.
    const QString &folder() const { return m_folder; }

    /// Makes "claude" or "codex": a program of version "1.2.3" with every option, or with those of `help`, which
    /// answers by running `script`. Gives its path.
    QString install(const QString &name, const QString &script, const QString &help = {});

    // What the last answer was given.
    QStringList arguments() const;
    QString input() const;
    /// A file in the folder, trimmed; empty when there is none.
    QString read(const QString &fileName) const;

private:
    QString writeScript(const QString &name, const QString &text);

    QString m_folder;
    QByteArray m_realShell;
};

/// One line of an answer of OpenAI's kind.
QByteArray openAIEvent(const QString &piece);
