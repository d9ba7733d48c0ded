#pragma once

// What the banner and the cards have in common.

#include "drift/check/fix/FixExecutionState.h"
#include "ui/controls/Card.h"

class CodeLabel;
class Label;

/// Small text that wraps and can be selected.
Label *makeDriftNote(const QString &text);

/// The button that starts a fix; while that runs a spinner, then a check mark or "Retry".
class FixControl final : public QWidget {
    Q_OBJECT
public:
    enum class Scope { project, table };

    explicit FixControl(Scope scope);
    void setPhase(FixExecutionState::Phase phase);

signals:
    void clicked();

private:
    QWidget *makeContent();

    const Scope m_scope;
    FixExecutionState::Phase m_phase = FixExecutionState::idle;
    QWidget *m_content;
};

/// Why a check or a fix has failed, to be read and copied. Hidden while there is no message.
class DriftMessageBox final : public Card {
public:
    explicit DriftMessageBox(QWidget *parent);
    void setMessage(const QString &message);

private:
    QString m_message;
    Label *m_label;
};

/// "Show command", and once that was clicked the command with a button that copies it.
class CommandDisclosure final : public QWidget {
public:
    CommandDisclosure();
    void setCommand(const QString &command);

private:
    CodeLabel *m_command;
};
