#include "ui/feedback/InsetErrorBanner.h"

#include "ui/look/DesignTokens.h"
#include "ui/feedback/ErrorBannerView.h"

#include <QBoxLayout>

using namespace DesignTokens;

InsetErrorBanner::InsetErrorBanner(QWidget *parent) : QWidget(parent), m_banner(new ErrorBannerView)
{
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(12, Metric::gap, 12, Metric::gap);
    layout->addWidget(m_banner);
    connect(m_banner, &ErrorBannerView::dismissed, this, &QWidget::hide);
    hide();
}

void InsetErrorBanner::showError(const QString &message, const QString &detail)
{
    m_banner->showError(message, detail);
    show();
}
