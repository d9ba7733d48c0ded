#pragma once

#include "ui/look/DesignTokens.h"

#include <QLabel>

class QPushButton;
class QToolButton;

/// A label for plain text, never markup, whose colour follows light and dark.
class Label : public QLabel {
    Q_OBJECT
public:
    explicit Label(const QString &text = {}, const QFont &font = DesignTokens::Font::body(),
                   DesignTokens::DynamicColor color = DesignTokens::Color::label, QWidget *parent = nullptr);

    void setColor(DesignTokens::DynamicColor color);

protected:
    void changeEvent(QEvent *event) override;

private:
    void applyColor();

    DesignTokens::DynamicColor m_color;
};

/// One line that gives way in a layout: what does not fit is cut, and shown whole in the tool tip.
class ElidedLabel final : public Label {
    Q_OBJECT
public:
    using Label::Label;

    void setElideMode(Qt::TextElideMode mode) { m_mode = mode; }
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return { 0, sizeHint().height() }; }

protected:
    bool event(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    QString oneLine() const;

    Qt::TextElideMode m_mode = Qt::ElideRight;
};

/// A flat button that shows only a symbol; the tool tip is also its accessible name.
QToolButton *makeSymbolButton(const QString &symbolName, const QString &toolTip, int size = 24, int symbolSize = 14);

/// For bars and footers.
QPushButton *makeSmallButton(const QString &title);

/// The beginning of a text of any length, with "…" where something is left out.
QString excerpt(const QString &text, int mostCharacters, int mostLines);
/// Servers quote the statement in their errors, and a statement can be of any length.
QString errorExcerpt(const QString &message);

/// A tool tip that shows the text as it is, whatever markup it holds.
QString plainToolTip(const QString &text);
