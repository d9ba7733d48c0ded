#pragma once

#include <QWidget>

class ErrorBannerView;

/// An error banner that lies over the bottom of a view, where nothing moves from under the pointer when it comes or goes;
/// over its top while the field with the caret is down there. Hidden until there is an error.
class InsetErrorBanner final : public QWidget {
    Q_OBJECT
public:
    explicit InsetErrorBanner(QWidget *view);

    void showError(const QString &message, const QString &detail = {});

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void place();

    ErrorBannerView *m_banner;
};
