#pragma once

#include <QWidget>

class Label;

/// Says what failed, in words that can be selected. Hidden until there is an error. It is opaque, so it may lie over
/// other views.
class ErrorBannerView final : public QWidget {
    Q_OBJECT
public:
    explicit ErrorBannerView(QWidget *parent = nullptr);

    void showError(const QString &message, const QString &detail = {});

signals:
    /// By the user, after the banner was hidden.
    void dismissed();

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    Label *m_message;
    Label *m_detail;
};
