#include "ui/controls/InlineButton.h"

#include "ui/look/DesignTokens.h"
#include "ui/look/Symbols.h"

InlineButton::InlineButton(const QString &title) : QPushButton(title)
{
    setProperty("small", true);
    setFlat(true);
    setAutoDefault(false);
    setFocusPolicy(Qt::TabFocus);
    setIconSize({ 12, 12 });
}

QSize InlineButton::sizeHint() const
{
    constexpr int padding = 4;
    return QPushButton::sizeHint() - QSize(2 * (DesignTokens::Metric::controlPadding - padding), 0);
}

DisclosureButton::DisclosureButton(const QString &title) : InlineButton(title) { setUnfolded(false); }

void DisclosureButton::setUnfolded(bool isUnfolded) { setIcon(symbol(isUnfolded ? "chevron.down" : "chevron.right")); }

QPushButton *makeDisclosureButton(const QString &title, QWidget *section, const QString &titleWhenUnfolded)
{
    auto *button = new DisclosureButton(title);
    section->hide();
    QObject::connect(button, &QPushButton::clicked, section, [=] {
        const bool unfolds = section->isHidden();
        section->setVisible(unfolds);
        button->setUnfolded(unfolds);
        button->setText(unfolds && !titleWhenUnfolded.isEmpty() ? titleWhenUnfolded : title);
    });
    return button;
}
