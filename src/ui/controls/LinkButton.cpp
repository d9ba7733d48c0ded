#include "ui/controls/LinkButton.h"

#include "ui/look/DesignTokens.h"
#include "ui/look/Symbols.h"
#include "ui/controls/InlineButton.h"

#include <QDesktopServices>
#include <QUrl>

QPushButton *makeLinkButton(const QString &title, const QUrl &page)
{
    auto *link = new InlineButton(title);
    link->setIcon(symbol("arrow.up.right.square", DesignTokens::Color::link));
    link->setFont(DesignTokens::Font::caption());
    link->setToolTip(page.toString());
    QObject::connect(link, &QPushButton::clicked, [page] { QDesktopServices::openUrl(page); });
    return link;
}
