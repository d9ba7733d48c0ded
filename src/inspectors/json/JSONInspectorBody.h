#pragma once

#include <QWidget>

/// A JSON value, indented and coloured, over a footer with its measures and a grip to resize the popover.
class JSONInspectorBody final : public QWidget {
    Q_OBJECT
public:
    static constexpr QSize smallestSize { 360, 240 };

    JSONInspectorBody(const QString &rawJSON, QSize preferredSize, QWidget *parent = nullptr);

    QSize sizeHint() const override { return m_preferredSize; }

signals:
    void closeRequested();

private:
    QSize m_preferredSize;
};
