#include "ui/look/Look.h"

#include "ui/look/Symbols.h"
#include "ui/overlays/KeyablePanel.h"
#include "ui/overlays/Popover.h"

#include <QAbstractScrollArea>
#include <QComboBox>
#include <QListView>
#include <QPainter>
#include <QPixmapCache>
#include <QStyleOption>
#include <qdrawutil.h>

using namespace DesignTokens;

namespace {

bool has(const QStyleOption *option, QStyle::State flag) { return option->state & flag; }
bool isDanger(const QWidget *widget) { return widget && widget->property("danger").toBool(); }

QColor selectionOf(const QStyleOption *option)
{
    return has(option, QStyle::State_Active) ? Color::selection : Color::inactiveSelection;
}

/// A view that paints its selection itself makes the highlight of its palette transparent.
bool selectsItself(const QStyleOption *option) { return option->palette.color(QPalette::Highlight).alpha() == 0; }

QColor controlBorder(const QStyleOption *option)
{
    return has(option, QStyle::State_Enabled) ? Color::controlBorder : Color::separator;
}

void drawFocusLine(QPainter &painter, const QRectF &rect, const QColor &color, qreal radius = Metric::controlRadius)
{
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(color, 2));
    painter.drawRoundedRect(rect.adjusted(1, 1, -1, -1), radius - 1, radius - 1);
    painter.restore();
}

void drawFace(QPainter &painter, const QStyleOption *option, const QRectF &rect)
{
    Look::drawPanel(painter, rect, Color::controlFace, controlBorder(option), Metric::controlRadius);
    if (!has(option, QStyle::State_Enabled))
        return;
    if (has(option, QStyle::State_Sunken) || has(option, QStyle::State_On))
        Look::drawPanel(painter, rect, Color::pressed, Qt::transparent, Metric::controlRadius);
    else if (has(option, QStyle::State_MouseOver))
        Look::drawPanel(painter, rect, Color::hover, Qt::transparent, Metric::controlRadius);
}

void drawField(QPainter &painter, const QStyleOption *option, const QRectF &rect, const QWidget *widget)
{
    const bool enabled = has(option, QStyle::State_Enabled);
    const bool invalid = widget && widget->property("invalid").toBool();
    Look::drawPanel(painter, rect, enabled ? Color::textBackground : Color::windowBackground,
                    invalid ? QColor(Color::systemRed) : controlBorder(option), Metric::controlRadius);
    if (enabled && has(option, QStyle::State_HasFocus))
        drawFocusLine(painter, rect, invalid ? Color::systemRed : Color::accent);
}

void drawFilledButton(QPainter &painter, const QStyleOption *option, const DynamicColor &fill)
{
    Look::drawPanel(painter, option->rect, fill, Qt::transparent, Metric::controlRadius);
    if (has(option, QStyle::State_Sunken))
        Look::drawPanel(painter, option->rect, QColor(0, 0, 0, 50), Qt::transparent, Metric::controlRadius);
    else if (has(option, QStyle::State_MouseOver))
        Look::drawPanel(painter, option->rect, QColor(255, 255, 255, 26), Qt::transparent, Metric::controlRadius);
}

bool isFilled(const QStyleOption *option, const QWidget *widget)
{
    const auto *button = qstyleoption_cast<const QStyleOptionButton *>(option);
    if (!button || !has(option, QStyle::State_Enabled) || button->features & QStyleOptionButton::Flat)
        return false;
    return button->features & QStyleOptionButton::DefaultButton || isDanger(widget);
}

bool isOnFloatingPanel(const QWidget *widget)
{
    if (qobject_cast<const Popover *>(widget) || qobject_cast<const KeyablePanel *>(widget))
        return true;
    return !widget->isWindow() && isOnFloatingPanel(widget->parentWidget());
}

/// The colour behind the content of a scroll area, so that its scroll bars belong to it.
QColor backgroundAround(const QWidget *scrollBar)
{
    for (const QWidget *widget = scrollBar; widget; widget = widget->parentWidget()) {
        const auto *area = qobject_cast<const QAbstractScrollArea *>(widget);
        if (!area)
            continue;
        if (!area->viewport()->autoFillBackground() && isOnFloatingPanel(area))
            return Color::popoverBackground;
        return area->viewport()->palette().color(area->viewport()->backgroundRole());
    }
    return Color::windowBackground;
}

/// The thin line of progress bars and sliders.
void drawTrack(QPainter &painter, const QRect &rect, int length, const QColor &color)
{
    Look::drawPanel(painter, QRectF(rect.left(), rect.top() + (rect.height() - 4) / 2, length, 4), color,
                    Qt::transparent, 2);
}

void drawMenuItem(QPainter &painter, const QStyleOptionMenuItem *item, const QRect &rect)
{
    if (item->menuItemType == QStyleOptionMenuItem::Separator) {
        painter.fillRect(QRect(rect.left() + 8, rect.center().y(), rect.width() - 16, 1), Color::separator);
        return;
    }
    const bool enabled = has(item, QStyle::State_Enabled);
    if (enabled && has(item, QStyle::State_Selected))
        Look::drawPanel(painter, rect, Color::selection, Qt::transparent, Metric::itemRadius);

    const QColor text = enabled ? Color::label : Color::quaternaryLabel;
    const QRect mark(rect.left() + 8, rect.top(), Metric::icon, rect.height());
    if (item->checked)
        drawSymbol(painter, mark, "checkmark", text, 14);
    else if (!item->icon.isNull())
        item->icon.paint(&painter, mark, Qt::AlignCenter, enabled ? QIcon::Normal : QIcon::Disabled);

    const bool hasMarks = item->menuHasCheckableItems || item->maxIconWidth > 0;
    const QRect texts = rect.adjusted(hasMarks ? 32 : 10, 0, -10, 0);
    const QStringList parts = item->text.split('\t');
    painter.setFont(item->font);
    painter.setPen(text);
    painter.drawText(texts, Qt::AlignVCenter | Qt::AlignLeft | Qt::TextSingleLine | Qt::TextHideMnemonic,
                     parts.first());
    if (parts.size() > 1) {
        painter.setPen(enabled ? Color::secondaryLabel : Color::quaternaryLabel);
        painter.drawText(texts, Qt::AlignVCenter | Qt::AlignRight | Qt::TextSingleLine, parts.at(1));
    }
    if (item->menuItemType == QStyleOptionMenuItem::SubMenu)
        drawSymbol(painter, QRect(rect.right() - 20, rect.top(), 14, rect.height()), "chevron.right",
                   Color::tertiaryLabel, 14);
}

void drawHeaderSection(QPainter &painter, const QStyleOptionHeader *header)
{
    painter.fillRect(header->rect, Color::controlBackground);
    painter.fillRect(QRect(header->rect.left(), header->rect.bottom(), header->rect.width(), 1), Color::separator);
    if (header->orientation == Qt::Horizontal)
        painter.fillRect(QRect(header->rect.right(), header->rect.top(), 1, header->rect.height()), Color::gridLine);
}

void drawScrollBar(QPainter &painter, const QStyleOptionSlider *bar, const QRect &slider, const QWidget *widget)
{
    painter.fillRect(bar->rect, backgroundAround(widget));
    if (bar->minimum == bar->maximum)
        return;
    const bool active = has(bar, QStyle::State_MouseOver) || has(bar, QStyle::State_Sunken);
    const int inset = active ? 2 : 3;
    const QRectF handle = bar->orientation == Qt::Vertical ? QRectF(slider).adjusted(inset, 2, -inset, -2)
                                                           : QRectF(slider).adjusted(2, inset, -2, -inset);
    const QColor color = Color::label;
    Look::drawPanel(painter, handle, QColor(color.red(), color.green(), color.blue(), active ? 120 : 64),
                    Qt::transparent, qMin(handle.width(), handle.height()) / 2);
}

}

void Look::drawPanel(QPainter &painter, const QRectF &rect, const QColor &fill, const QColor &border, qreal radius)
{
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(fill);
    if (border.alpha() == 0) {
        painter.setPen(Qt::NoPen);
        painter.drawRoundedRect(rect, radius, radius);
    } else {
        painter.setPen(QPen(border, 1));
        painter.drawRoundedRect(rect.adjusted(0.5, 0.5, -0.5, -0.5), radius - 0.5, radius - 0.5);
    }
    painter.restore();
}

void Look::drawShadow(QPainter &painter, const QRectF &panel, qreal radius)
{
    // The layers take milliseconds, so they are drawn once around the smallest panel, whose sides are then stretched.
    constexpr int drop = 4;
    const int corner = shadowExtent + qCeil(radius) + drop;
    const qreal scale = painter.device()->devicePixelRatioF();
    const QString key = QString("shadow/%1/%2/%3").arg(radius).arg(scale).arg(DynamicColor::darkAppearance);
    QPixmap tile;
    if (!QPixmapCache::find(key, &tile)) {
        const QRectF area(0, 0, 2 * corner + 2, 2 * corner + 2);
        tile = QPixmap((area.size() * scale).toSize());
        tile.fill(Qt::transparent);
        QPainter layers(&tile);
        layers.scale(scale, scale);
        const int depth = shadowExtent - drop;
        for (int i = depth; i > 0; --i) { // the layers add up towards the panel
            const int alpha = (DynamicColor::darkAppearance ? 9 : 3) * (depth - i + 2) / depth;
            const QRectF layer = (area - (QMarginsF() + (shadowExtent - i))).translated(0, drop);
            drawPanel(layers, layer, QColor(0, 0, 0, alpha), Qt::transparent, radius + i);
        }
        layers.end();
        QPixmapCache::insert(key, tile);
    }
    const QMargins corners(corner, corner, corner, corner);
    qDrawBorderPixmap(&painter, panel.toRect() + (QMargins() + shadowExtent), corners, tile, tile.rect(),
                      corners * scale);
}

void Look::drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
                         const QWidget *widget) const
{
    switch (element) {
    case PE_PanelButtonCommand:
        if (isFilled(option, widget))
            return drawFilledButton(*painter, option, isDanger(widget) ? Color::dangerFill : Color::accentFill);
        if (const auto *button = qstyleoption_cast<const QStyleOptionButton *>(option);
            button && button->features & QStyleOptionButton::Flat)
            return drawPrimitive(PE_PanelButtonTool, option, painter, widget);
        return drawFace(*painter, option, option->rect);
    case PE_PanelButtonTool:
        if (has(option, State_On))
            drawPanel(*painter, option->rect, Color::accentTint, Qt::transparent, Metric::controlRadius);
        if (has(option, State_Enabled) && (has(option, State_Sunken) || has(option, State_MouseOver)))
            drawPanel(*painter, option->rect, has(option, State_Sunken) ? Color::pressed : Color::hover,
                      Qt::transparent, Metric::controlRadius);
        return;
    case PE_FrameFocusRect:
        if (has(option, State_KeyboardFocusChange) && !qobject_cast<const QAbstractItemView *>(widget))
            drawFocusLine(*painter, option->rect, Color::accent);
        return;
    case PE_PanelLineEdit:
        if (const auto *frame = qstyleoption_cast<const QStyleOptionFrame *>(option); frame && frame->lineWidth > 0)
            drawField(*painter, option, option->rect, widget);
        return;
    case PE_IndicatorCheckBox:
    case PE_IndicatorItemViewItemCheck:
    case PE_IndicatorRadioButton: {
        const bool radio = element == PE_IndicatorRadioButton;
        const QRectF box(option->rect.x(), option->rect.y(), Metric::indicator, Metric::indicator);
        const qreal radius = radio ? box.height() / 2 : 4;
        const bool enabled = has(option, State_Enabled);
        if (!has(option, State_On) && !has(option, State_NoChange))
            return drawPanel(*painter, box, enabled ? Color::controlFace : Color::windowBackground,
                             controlBorder(option), radius);
        drawPanel(*painter, box, enabled ? Color::accentFill : Color::quaternaryLabel, Qt::transparent, radius);
        if (radio)
            drawPanel(*painter, box.adjusted(5, 5, -5, -5), Color::accentFillText, Qt::transparent, 3);
        else
            drawSymbol(*painter, box.toRect(), has(option, State_On) ? "checkmark.bold" : "minus.bold",
                       Color::accentFillText, 12);
        return;
    }
    case PE_IndicatorBranch:
        if (has(option, State_Children))
            drawSymbol(*painter, option->rect, has(option, State_Open) ? "chevron.down" : "chevron.right",
                       Color::tertiaryLabel, 12);
        return;
    case PE_IndicatorArrowDown:
    case PE_IndicatorHeaderArrow: return drawSymbol(*painter, option->rect, "chevron.down", Color::secondaryLabel, 12);
    case PE_IndicatorArrowUp: return drawSymbol(*painter, option->rect, "chevron.up", Color::secondaryLabel, 12);
    case PE_IndicatorArrowLeft: return drawSymbol(*painter, option->rect, "chevron.left", Color::secondaryLabel, 12);
    case PE_IndicatorArrowRight: return drawSymbol(*painter, option->rect, "chevron.right", Color::secondaryLabel, 12);
    case PE_PanelItemViewRow:
        if (has(option, State_Selected) && !selectsItself(option))
            painter->fillRect(option->rect, selectionOf(option));
        else if (const auto *item = qstyleoption_cast<const QStyleOptionViewItem *>(option);
                 item && item->features & QStyleOptionViewItem::Alternate)
            painter->fillRect(option->rect, Color::alternatingRow);
        return;
    case PE_PanelItemViewItem: {
        const auto *item = qstyleoption_cast<const QStyleOptionViewItem *>(option);
        if (item && item->backgroundBrush.style() != Qt::NoBrush)
            painter->fillRect(option->rect, item->backgroundBrush);
        if (!has(option, State_Selected) || selectsItself(option))
            return;
        if (qobject_cast<const QListView *>(widget))
            return drawPanel(*painter, option->rect, selectionOf(option), Qt::transparent, Metric::itemRadius);
        return painter->fillRect(option->rect, selectionOf(option));
    }
    case PE_PanelMenu:
        return drawPanel(*painter, option->rect, Color::popoverBackground, Color::panelBorder, windowRadius(8));
    case PE_PanelTipLabel:
        return drawPanel(*painter, option->rect, Color::popoverBackground, Color::panelBorder,
                         windowRadius(Metric::controlRadius));
    case PE_Frame: {
        const bool isTypedInto = widget && widget->testAttribute(Qt::WA_InputMethodEnabled);
        return drawPanel(*painter, option->rect, Qt::transparent,
                         isTypedInto ? controlBorder(option) : QColor(Color::separator), 0.5);
    }
    case PE_FrameLineEdit: // drawn with its panel
    case PE_FrameMenu:
    case PE_FrameDefaultButton:
    case PE_FrameStatusBarItem:
    case PE_FrameTabWidget:
    case PE_FrameTabBarBase:
    case PE_PanelMenuBar: return;
    case PE_PanelScrollAreaCorner: return painter->fillRect(option->rect, backgroundAround(widget));
    default: QProxyStyle::drawPrimitive(element, option, painter, widget);
    }
}

void Look::drawControl(ControlElement element, const QStyleOption *option, QPainter *painter,
                       const QWidget *widget) const
{
    switch (element) {
    case CE_PushButtonBevel:
        drawPrimitive(PE_PanelButtonCommand, option, painter, widget);
        if (has(option, State_HasFocus) && has(option, State_KeyboardFocusChange)) {
            if (isFilled(option, widget))
                drawFocusLine(*painter, option->rect - QMargins(1, 1, 1, 1), Color::accentFillText, Metric::itemRadius);
            else
                drawFocusLine(*painter, option->rect, Color::accent);
        }
        if (const auto *button = qstyleoption_cast<const QStyleOptionButton *>(option);
            button->features & QStyleOptionButton::HasMenu)
            drawSymbol(
                *painter,
                QRect(option->rect.right() - arrowWidth + 1, option->rect.top(), arrowWidth - 4, option->rect.height()),
                "chevron.down", Color::secondaryLabel, 12);
        return;
    case CE_PushButtonLabel: {
        QStyleOptionButton button = *qstyleoption_cast<const QStyleOptionButton *>(option);
        if (button.features & QStyleOptionButton::HasMenu)
            button.rect.adjust(0, 0, -arrowWidth + Metric::controlPadding, 0);
        button.features &= ~QStyleOptionButton::HasMenu;
        // Qt lets the text all but touch the icon, and has no metric for that gap.
        if (!button.icon.isNull() && !button.text.isEmpty())
            button.text.prepend(' ');
        if (isFilled(option, widget))
            button.palette.setColor(QPalette::ButtonText, Color::accentFillText);
        else if (isDanger(widget) && has(option, State_Enabled))
            button.palette.setColor(QPalette::ButtonText, Color::systemRed);
        return QProxyStyle::drawControl(element, &button, painter, widget);
    }
    case CE_MenuItem:
        if (!qobject_cast<const QComboBox *>(widget))
            return drawMenuItem(*painter, qstyleoption_cast<const QStyleOptionMenuItem *>(option), option->rect);
        painter->fillRect(option->rect, Color::popoverBackground);
        return drawMenuItem(*painter, qstyleoption_cast<const QStyleOptionMenuItem *>(option),
                            option->rect.adjusted(comboMenuInset - 1, 0, 1 - comboMenuInset, 0));
    case CE_MenuEmptyArea: return;
    case CE_MenuBarEmptyArea: return painter->fillRect(option->rect, Color::windowBackground);
    case CE_MenuBarItem: {
        const auto *item = qstyleoption_cast<const QStyleOptionMenuItem *>(option);
        painter->fillRect(item->rect, Color::windowBackground);
        if (has(option, State_Selected))
            drawPanel(*painter, item->rect, has(option, State_Sunken) ? Color::pressed : Color::hover, Qt::transparent,
                      Metric::itemRadius);
        return drawItemText(painter, item->rect, Qt::AlignCenter | Qt::TextHideMnemonic, item->palette,
                            has(option, State_Enabled), item->text, QPalette::WindowText);
    }
    case CE_HeaderSection: return drawHeaderSection(*painter, qstyleoption_cast<const QStyleOptionHeader *>(option));
    case CE_HeaderLabel: {
        // Exactly over the texts of its column. A wider margin would also take from the height.
        QStyleOptionHeader label = *qstyleoption_cast<const QStyleOptionHeader *>(option);
        label.rect.adjust(Metric::gap / 2, 0, -Metric::gap / 2, 0);
        return QProxyStyle::drawControl(element, &label, painter, widget);
    }
    case CE_HeaderEmptyArea:
        painter->fillRect(option->rect, Color::controlBackground);
        return painter->fillRect(QRect(option->rect.left(), option->rect.bottom(), option->rect.width(), 1),
                                 Color::separator);
    case CE_Splitter: return painter->fillRect(option->rect, Color::separator);
    case CE_ShapedFrame:
        if (const auto *frame = qstyleoption_cast<const QStyleOptionFrame *>(option);
            frame->frameShape == QFrame::HLine || frame->frameShape == QFrame::VLine) {
            const QRect rect = option->rect;
            const QRect line = frame->frameShape == QFrame::HLine
                ? QRect(rect.left(), rect.center().y(), rect.width(), 1)
                : QRect(rect.center().x(), rect.top(), 1, rect.height());
            return painter->fillRect(line, Color::separator);
        }
        return QProxyStyle::drawControl(element, option, painter, widget);
    case CE_ComboBoxLabel: {
        const auto *box = qstyleoption_cast<const QStyleOptionComboBox *>(option);
        if (box->editable)
            return;
        QRect text = subControlRect(CC_ComboBox, box, SC_ComboBoxEditField, widget).adjusted(2, 0, 0, 0);
        if (!box->currentIcon.isNull()) {
            box->currentIcon.paint(painter, QRect(text.left(), text.top(), Metric::icon, text.height()));
            text.setLeft(text.left() + Metric::icon + 6);
        }
        return drawItemText(painter, text, Qt::AlignVCenter | Qt::AlignLeft, box->palette, has(option, State_Enabled),
                            box->fontMetrics.elidedText(box->currentText, Qt::ElideRight, text.width()),
                            QPalette::ButtonText);
    }
    case CE_ToolButtonLabel: {
        const auto *button = qstyleoption_cast<const QStyleOptionToolButton *>(option);
        if (button->toolButtonStyle != Qt::ToolButtonTextBesideIcon || button->icon.isNull())
            return QProxyStyle::drawControl(element, option, painter, widget);
        const QRect rect = option->rect.adjusted(10, 0, -10, 0);
        button->icon.paint(painter, QRect(rect.left(), rect.top(), Metric::icon, rect.height()), Qt::AlignCenter,
                           has(option, State_Enabled) ? QIcon::Normal : QIcon::Disabled);
        return drawItemText(painter, rect.adjusted(Metric::icon + 6, 0, 0, 0),
                            Qt::AlignVCenter | Qt::AlignLeft | Qt::TextHideMnemonic, button->palette,
                            has(option, State_Enabled), button->text, QPalette::ButtonText);
    }
    case CE_ToolBar:
        painter->fillRect(option->rect, Color::windowBackground);
        return painter->fillRect(QRect(option->rect.left(), option->rect.bottom(), option->rect.width(), 1),
                                 Color::separator);
    case CE_ProgressBarLabel: // a text stands beside the bar
        return;
    case CE_ProgressBarGroove: return drawTrack(*painter, option->rect, option->rect.width(), Color::separator);
    case CE_ProgressBarContents: {
        const auto *bar = qstyleoption_cast<const QStyleOptionProgressBar *>(option);
        const int range = qMax(1, bar->maximum - bar->minimum);
        return drawTrack(*painter, bar->rect, int(qint64(bar->rect.width()) * (bar->progress - bar->minimum) / range),
                         Color::accent);
    }
    case CE_TabBarTabShape: {
        const QRect rect = option->rect;
        if (has(option, State_Selected))
            drawPanel(*painter, QRectF(rect.left() + 10, rect.bottom() - 1, rect.width() - 20, 2), Color::accent,
                      Qt::transparent, 1);
        else if (has(option, State_MouseOver))
            drawPanel(*painter, rect.adjusted(2, 3, -2, -3), Color::hover, Qt::transparent, Metric::itemRadius);
        return;
    }
    default: QProxyStyle::drawControl(element, option, painter, widget);
    }
}

void Look::drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
                              const QWidget *widget) const
{
    const auto part = [&](SubControl name) { return subControlRect(control, option, name, widget); };
    const QColor arrowColor = has(option, State_Enabled) ? Color::secondaryLabel : Color::quaternaryLabel;
    switch (control) {
    case CC_ComboBox: {
        const auto *box = qstyleoption_cast<const QStyleOptionComboBox *>(option);
        if (box->editable)
            drawField(*painter, option, option->rect, widget);
        else {
            drawFace(*painter, option, option->rect);
            if (has(option, State_HasFocus) && has(option, State_KeyboardFocusChange))
                drawFocusLine(*painter, option->rect, Color::accent);
        }
        return drawSymbol(*painter, part(SC_ComboBoxArrow), "chevron.up.chevron.down", arrowColor, 14);
    }
    case CC_SpinBox: {
        drawField(*painter, option, option->rect, widget);
        const auto *box = qstyleoption_cast<const QStyleOptionSpinBox *>(option);
        if (box->buttonSymbols == QAbstractSpinBox::NoButtons)
            return;
        drawSymbol(*painter, part(SC_SpinBoxUp).translated(0, 2), "chevron.up", arrowColor, 10);
        return drawSymbol(*painter, part(SC_SpinBoxDown).translated(0, -2), "chevron.down", arrowColor, 10);
    }
    case CC_Slider: {
        const QRect handle = part(SC_SliderHandle);
        const QRect rect = option->rect;
        drawTrack(*painter, rect, rect.width(), Color::separator);
        drawTrack(*painter, rect, handle.center().x() - rect.left(), Color::accent);
        return drawPanel(*painter, QRectF(handle.center().x() - 7, rect.center().y() - 7, 16, 16), Color::controlFace,
                         Color::controlBorder, 8);
    }
    case CC_GroupBox: {
        const auto *box = qstyleoption_cast<const QStyleOptionGroupBox *>(option);
        drawPanel(*painter, part(SC_GroupBoxFrame), Color::controlBackground, Color::border, 8);
        if (box->subControls & SC_GroupBoxCheckBox) {
            QStyleOption indicator = *option;
            indicator.rect = part(SC_GroupBoxCheckBox);
            drawPrimitive(PE_IndicatorCheckBox, &indicator, painter, widget);
        }
        painter->setFont(Font::bodySemibold());
        return drawItemText(painter, part(SC_GroupBoxLabel), Qt::AlignVCenter | Qt::AlignLeft | Qt::TextHideMnemonic,
                            box->palette, true, box->text, QPalette::WindowText);
    }
    case CC_ScrollBar:
        return drawScrollBar(*painter, qstyleoption_cast<const QStyleOptionSlider *>(option), part(SC_ScrollBarSlider),
                             widget);
    case CC_ToolButton: {
        QStyleOptionToolButton button = *qstyleoption_cast<const QStyleOptionToolButton *>(option);
        drawPrimitive(PE_PanelButtonTool, option, painter, widget);
        if (has(option, State_HasFocus) && has(option, State_KeyboardFocusChange))
            drawFocusLine(*painter, option->rect, Color::accent);
        button.state &= ~(State_Sunken | State_On);
        return drawControl(CE_ToolButtonLabel, &button, painter, widget);
    }
    default: QProxyStyle::drawComplexControl(control, option, painter, widget);
    }
}
