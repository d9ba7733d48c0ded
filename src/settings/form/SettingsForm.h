#pragma once

#include "ui/Labels.h"

#include <QGroupBox>

class QVBoxLayout;

/// A card of rows that hairlines part. Each `add` gives the whole row, for hiding it.
class SettingsCard : public QGroupBox {
public:
    explicit SettingsCard(const QString &title = {});

    /// From the left; a null entry is a gap that stretches.
    QWidget *addRow(const QWidgetList &widgets);
    /// The title at the left and the controls at the right. It names the first control for screen readers.
    QWidget *addRow(const QString &title, const QWidgetList &controls);
    /// Belongs to the row above: there is no line between them.
    QWidget *addDetail(const QWidgetList &widgets);

private:
    QVBoxLayout *m_rows;
};

/// Cards from top to bottom.
class SettingsForm : public QWidget {
public:
    SettingsForm();

    SettingsCard *addCard(const QString &title = {});
    void add(QWidget *widget);

private:
    QVBoxLayout *m_cards;
};

/// Shows one view at a time, and keeps none that it does not show.
class ChangingView final : public QWidget {
public:
    ChangingView();

    /// Null for nothing.
    void setContent(QWidget *content);

private:
    QWidget *m_content = nullptr;
};

/// Small, wrapped text that explains.
Label *makeNote(const QString &text, DesignTokens::DynamicColor color = DesignTokens::Color::secondaryLabel);
/// A note behind a symbol of its colour.
QWidget *makeNote(const QString &symbolName, const QString &text, DesignTokens::DynamicColor color);
/// Monospaced and open to copying, like a path.
Label *makeLiteral(const QString &text, const QFont &font = DesignTokens::Font::monoCaption(),
                   DesignTokens::DynamicColor color = DesignTokens::Color::secondaryLabel);
/// Side by side; a null entry is a gap that stretches.
QWidget *makeRow(const QWidgetList &widgets);
QWidget *makeColumn(const QWidgetList &widgets);
