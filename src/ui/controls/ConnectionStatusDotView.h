#pragma once

#include "model/connection/Connection.h"
#include "ui/look/DesignTokens.h"

#include <QVariantAnimation>
#include <QWidget>

inline DesignTokens::DynamicColor displayColor(ConnectionColor color) { return { rgbValue(color), rgbValue(color) }; }
DesignTokens::DynamicColor displayColor(ConnectionEnvironment environment);

/// A coloured dot with the name of the connection. The dot pulses while connecting.
class ConnectionStatusDotView final : public QWidget {
    Q_OBJECT
public:
    enum class State { disconnected, connecting, connected };

    explicit ConnectionStatusDotView(QWidget *parent = nullptr);

    /// Without a colour there is no dot. Without a tool tip the text serves. What is shown is the accessible name.
    void setState(State state, const QString &text, std::optional<DesignTokens::DynamicColor> color,
                  const QString &toolTip = {});

    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    int textStart() const;

    std::optional<DesignTokens::DynamicColor> m_color;
    QVariantAnimation m_pulse;
};
