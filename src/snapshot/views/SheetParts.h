#pragma once

// What the sheets of Local Snapshot have in common.

#include "ui/Labels.h"
#include "ui/controls/Card.h"

/// The head of a sheet without a title of its own; for `Sheet::addTitleControl`.
QWidget *makeSheetHeading(const QString &symbolName, const QString &title, const QString &subtitle);

/// A text behind a symbol, both in one colour.
class SymbolNote final : public QWidget {
public:
    SymbolNote(const QString &symbolName, const QString &text, DesignTokens::DynamicColor color,
               const QFont &font = DesignTokens::Font::small());

    Label *label() const { return m_label; }

private:
    Label *m_label;
};

/// A title over a message that can be selected, on a pale ground of its colour. Hidden while there is no message.
class Callout : public Card {
public:
    Callout(const QString &symbolName, DesignTokens::DynamicColor color, QWidget *parent);

    void setMessage(const QString &title, const std::optional<QString> &message);

private:
    Label *m_title;
    Label *m_excerpt;
};

/// What has failed and why, to be read and copied.
class ErrorCallout final : public Callout {
public:
    explicit ErrorCallout(QWidget *parent);

    void setError(const QString &title, const std::optional<QString> &message);

private:
    QString m_message;
};
