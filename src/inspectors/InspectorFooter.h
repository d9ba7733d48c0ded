#pragma once

#include "ui/look/BNThemedView.h"

class Label;

/// The lower end of an inspector, below a hairline: a note at the left, buttons at the right.
class InspectorFooter final : public BNThemedView {
public:
    InspectorFooter(const QString &note, std::initializer_list<QWidget *> controls);

    void setNote(const QString &note);

private:
    Label *m_note;
};
