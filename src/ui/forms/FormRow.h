#pragma once

#include <QWidget>

class Label;

/// One line of a form: its title at the left, its controls, and room for a message under them. Titles have one width,
/// so that nothing moves sideways when rows come and go.
class FormRow final : public QWidget {
    Q_OBJECT
public:
    /// The title becomes the accessible name of the first control, unless that has one.
    FormRow(const QString &title, const QWidgetList &controls);

    /// A problem hides the note.
    void setMessage(const QString &problem, const QString &note);

private:
    Label *m_message;
};
