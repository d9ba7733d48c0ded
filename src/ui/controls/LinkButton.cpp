#include "ui/controls/LinkButton.h"

#include "ui/Labels.h"
#include "ui/Symbols.h"

#include <QDesktopServices>
#include <QPushButton>
#include <QUrl>

QPushButton *makeLinkButton(const QString &title, const QUrl &page)
{
    QPushButton *link = makeSmallButton(title);
    link->setIcon(symbol("arrow.up.right.square", DesignTokens::Color::link));
    link->setIconSize({ 12, 12 });
    link->setFont(DesignTokens::Font::caption());
    link->setFlat(true);
    link->setAutoDefault(false);
    link->setToolTip(page.toString());
    QObject::connect(link, &QPushButton::clicked, [page] { QDesktopServices::openUrl(page); });
    return link;
}
