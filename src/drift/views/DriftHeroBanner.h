#pragma once

#include "drift/views/DriftViewState.h"
#include "ui/controls/Card.h"

class CommandDisclosure;
class DriftMessageBox;
class FixControl;
class Label;
class QHBoxLayout;

/// Sums up the last check, and offers the fix for the whole project.
class DriftHeroBanner final : public Card {
    Q_OBJECT
public:
    DriftHeroBanner();
    void setState(const DriftViewState &state);

signals:
    void fixAllRequested();
    void refreshRequested();

private:
    void showHeadline(const DriftViewState &state);
    void setHeadline(QWidget *icon, const QString &title, const QString &subtitle, const QString &spoken = {});

    QHBoxLayout *m_headline;
    QWidget *m_icon;
    Label *m_title;
    Label *m_subtitle;
    FixControl *m_fix;
    QWidget *m_copyCommand;
    QWidget *m_retry;
    Label *m_notes;
    DriftMessageBox *m_message;
    CommandDisclosure *m_disclosure;
    QString m_command;
};
