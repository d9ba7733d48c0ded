#pragma once

#include <QStaticText>
#include <QVariantAnimation>
#include <QWidget>

enum class ToastStyle;

/// One card of a ToastManager, with room for its shadow around it. It takes no input.
class ToastView final : public QWidget {
    Q_OBJECT
public:
    /// The least, and enough for most. A long subtitle gets further lines.
    static constexpr QSize cardSize { 280, 40 };

    /// The title is also the accessible name, the subtitle the accessible description.
    ToastView(const QString &title, const QString &subtitle, ToastStyle style, QWidget *parent);

    void present(std::chrono::milliseconds duration);
    /// Fades out, then deletes itself.
    void dismiss();
    void glideTo(int top);

signals:
    void dismissed();

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    ToastStyle m_style;
    QStaticText m_subtitle;
    double m_opacity = 0;
    bool m_isDismissed = false;
    QVariantAnimation m_fade;
    QVariantAnimation m_glide;
};
