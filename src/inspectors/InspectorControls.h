#pragma once

#include "ui/BNThemedView.h"

#include <functional>

class Label;
class QPushButton;

/// Puts the text on the clipboard. It is asked for at the click, because it may be long.
QPushButton *makeCopyButton(const QString &title, std::function<QString()> text);

/// The lower end of an inspector, below a hairline: a note at the left, buttons at the right.
class InspectorFooter final : public BNThemedView {
public:
    InspectorFooter(const QString &note, std::initializer_list<QWidget *> controls);

    void setNote(const QString &note);

private:
    Label *m_note;
};

/// Lays the widgets out from top to bottom, without margins or gaps.
void stackFlush(QWidget *parent, std::initializer_list<QWidget *> widgets);
