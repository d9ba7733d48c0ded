#pragma once

#include <QWidget>

class ErrorBannerView;

/// An error banner with room around it, for layouts whose views touch each other. Hidden until there is an error.
class InsetErrorBanner final : public QWidget {
    Q_OBJECT
public:
    explicit InsetErrorBanner(QWidget *parent = nullptr);

    void showError(const QString &message, const QString &detail = {});

private:
    ErrorBannerView *m_banner;
};
