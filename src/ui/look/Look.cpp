#include "ui/look/Look.h"

#include "ui/LinePaste.h"
#include "ui/ListKeys.h"
#include "ui/DigitKeys.h"
#include "ui/UserInput.h"
#include "ui/look/Symbols.h"
#include "ui/accessibility/AccessibleContent.h"
#include "ui/controls/SecondClick.h"
#include "ui/overlays/KeyboardKeeper.h"
#include "ui/overlays/MenuKey.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QMenu>
#include <QPainter>
#include <QStyleFactory>
#include <QStyleOption>
#include <QToolButton>

#include <memory>
#include <xcb/xcb.h>

using namespace DesignTokens;

namespace {

bool isSmall(const QWidget *widget) { return widget && widget->property("small").toBool(); }
int heightOf(const QWidget *control) { return isSmall(control) ? Metric::smallControlHeight : Metric::controlHeight; }

}

Look::Look() : QProxyStyle(QStyleFactory::create("Fusion")) { }

void Look::apply(Appearance appearance)
{
    DynamicColor::darkAppearance = appearance == Appearance::Dark;
    if (!qobject_cast<Look *>(qApp->style())) {
        qApp->setStyle(new Look);
        qApp->setFont(Font::body());
        offerMenusByShiftF10();
        nameControlsForReaders();
        endHeldKeysWithTheirControl();
        noteUserInput();
        letDigitKeysRunCommands();
        endDoubleClicksWithTheirPopup();
        keepKeyboardInDialogs();
    }
    qApp->setPalette(qApp->style()->standardPalette());
    for (QWidget *window : qApp->topLevelWidgets())
        window->update(); // also where only a DynamicColor changed
}

QPalette Look::standardPalette() const
{
    QPalette palette;
    const auto set = [&palette](QPalette::ColorRole role, const QColor &color) { palette.setColor(role, color); };
    set(QPalette::Window, Color::windowBackground);
    set(QPalette::WindowText, Color::label);
    set(QPalette::Base, Color::textBackground);
    set(QPalette::AlternateBase, Color::alternatingRow);
    set(QPalette::Text, Color::label);
    set(QPalette::PlaceholderText, Color::tertiaryLabel);
    set(QPalette::Button, Color::controlFace);
    set(QPalette::ButtonText, Color::label);
    set(QPalette::BrightText, Color::accentFillText);
    set(QPalette::Highlight, Color::textSelection);
    set(QPalette::HighlightedText, Color::label);
    set(QPalette::Link, Color::link);
    set(QPalette::LinkVisited, Color::link);
    set(QPalette::ToolTipBase, Color::popoverBackground);
    set(QPalette::ToolTipText, Color::label);
    set(QPalette::Light, Color::controlBackground);
    set(QPalette::Midlight, Color::gridLine);
    set(QPalette::Mid, Color::separator);
    set(QPalette::Dark, Color::panelBorder);
    set(QPalette::Shadow, Color::panelBorder);
    palette.setColor(QPalette::Inactive, QPalette::Highlight, Color::inactiveSelection);
    for (const auto role : { QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::HighlightedText })
        palette.setColor(QPalette::Disabled, role, Color::quaternaryLabel);
    return palette;
}

void Look::polish(QWidget *widget)
{
    QProxyStyle::polish(widget);
    if (qobject_cast<QMenu *>(widget) || widget->inherits("QComboBoxPrivateContainer") || widget->inherits("QTipLabel"))
        widget->setAttribute(Qt::WA_TranslucentBackground, canBlendWindows()); // for the round corners
    if (widget->inherits("QComboBoxPrivateContainer")) {
        widget->layout()->setContentsMargins(1, 0, 1, 0); // leaves its border visible
        keepReturnInList(widget);
    }
    if (auto *field = qobject_cast<QLineEdit *>(widget))
        dropBreaksOnPaste(field);
}

bool Look::canBlendWindows()
{
    const auto *x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11 || !x11->connection()) // the offscreen platform has the interface, but no connection
        return true;
    static const bool hasCompositor = [x11] {
        xcb_connection_t *server = x11->connection();
        constexpr std::string_view name = "_NET_WM_CM_S0";
        const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&free)> atom(
            xcb_intern_atom_reply(server, xcb_intern_atom(server, 0, name.size(), name.data()), nullptr), &free);
        if (!atom)
            return false;
        const std::unique_ptr<xcb_get_selection_owner_reply_t, decltype(&free)> owner(
            xcb_get_selection_owner_reply(server, xcb_get_selection_owner(server, atom->atom), nullptr), &free);
        return owner && owner->owner != XCB_NONE;
    }();
    return hasCompositor;
}

QIcon Look::standardIcon(StandardPixmap icon, const QStyleOption *option, const QWidget *widget) const
{
    switch (icon) {
    case SP_DirIcon:
    case SP_DirClosedIcon:
    case SP_DirOpenIcon:
    case SP_DirHomeIcon: return symbol("folder", Color::accent);
    case SP_FileIcon: return symbol("doc");
    case SP_ComputerIcon:
    case SP_DriveHDIcon: return symbol("externaldrive.connected.to.line.below");
    case SP_FileDialogBack:
    case SP_ArrowBack: return symbol("arrow.left");
    case SP_ArrowForward: return symbol("arrow.right");
    // Every menu bar asks for it, and for its own picture Qt would load all its plug-ins for images.
    case SP_ToolBarHorizontalExtensionButton: return symbol("chevron.right");
    case SP_FileDialogToParent: return symbol("arrow.up");
    case SP_FileDialogNewFolder: return symbol("folder.badge.plus");
    case SP_FileDialogListView: return symbol("square.grid.2x2");
    case SP_FileDialogDetailedView: return symbol("list.bullet");
    case SP_LineEditClearButton: return symbol("xmark.circle.fill", Color::tertiaryLabel);
    case SP_MessageBoxInformation: return symbol("info.circle.fill", Color::accent);
    case SP_MessageBoxQuestion: return symbol("questionmark.circle", Color::accent);
    case SP_MessageBoxWarning: return symbol("exclamationmark.triangle.fill", Color::systemOrange);
    case SP_MessageBoxCritical: return symbol("xmark.octagon.fill", Color::systemRed);
    default: return QProxyStyle::standardIcon(icon, option, widget);
    }
}

int Look::pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const
{
    switch (metric) {
    case PM_ButtonShiftHorizontal:
    case PM_ButtonShiftVertical:
    case PM_ButtonDefaultIndicator:
    case PM_MenuPanelWidth:
    case PM_MenuBarPanelWidth:
    case PM_MenuBarHMargin:
    case PM_MenuBarItemSpacing:
    case PM_ToolBarFrameWidth: return 0;
    case PM_MenuBarVMargin: return 2;
    case PM_MenuHMargin:
    case PM_MenuVMargin: return 5;
    case PM_FocusFrameHMargin: // left and right of the text of list items
        return Metric::gap - 1;
    case PM_DefaultFrameWidth:
    case PM_SplitterWidth: return 1;
    case PM_SmallIconSize:
    case PM_ButtonIconSize:
    case PM_ToolBarIconSize:
    case PM_ListViewIconSize:
    case PM_TabBarIconSize: return Metric::icon;
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
    case PM_ExclusiveIndicatorWidth:
    case PM_ExclusiveIndicatorHeight: return Metric::indicator;
    case PM_CheckBoxLabelSpacing:
    case PM_RadioButtonLabelSpacing:
    case PM_LayoutHorizontalSpacing:
    case PM_LayoutVerticalSpacing: return Metric::gap;
    case PM_LayoutLeftMargin:
    case PM_LayoutTopMargin:
    case PM_LayoutRightMargin:
    case PM_LayoutBottomMargin:
        if (qobject_cast<const QGroupBox *>(widget))
            return 14;
        return widget && widget->isWindow() ? Metric::sheetPadding : 0;
    case PM_ScrollBarExtent: return Metric::scrollBar;
    case PM_ScrollBarSliderMin: return 32;
    case PM_ScrollView_ScrollBarSpacing: return 0;
    case PM_ToolTipLabelFrameWidth: return 7;
    case PM_HeaderMargin: return 4;
    case PM_HeaderDefaultSectionSizeVertical: return Metric::tableRow;
    case PM_SliderThickness:
    case PM_SliderLength:
    case PM_SliderControlThickness: return 16;
    default: return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

int Look::styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget, QStyleHintReturn *data) const
{
    switch (hint) {
    case SH_ComboBox_AllowWheelScrolling: // scrolling a form must not change what passes under the pointer
    case SH_DialogButtonBox_ButtonsHaveIcons:
    case SH_EtchDisabledText:
    case SH_DitherDisabledText:
    case SH_UnderlineShortcut: return 0;
    case SH_LineEdit_PasswordCharacter: return 0x2022;
    case SH_ComboBox_Popup: // a menu with the current item over the box
        return 1;
    case SH_ComboBox_PopupFrameStyle: return QFrame::NoFrame;
    case SH_Table_GridLineColor: return int(QColor(Color::gridLine).rgb());
    case SH_ItemView_ShowDecorationSelected:
    case SH_Menu_MouseTracking: return 1;
    case SH_DialogButtonLayout: return QDialogButtonBox::GnomeLayout;
    case SH_FormLayoutLabelAlignment: return int(Qt::AlignRight | Qt::AlignVCenter);
    case SH_FormLayoutFieldGrowthPolicy: return QFormLayout::ExpandingFieldsGrow;
    default: return QProxyStyle::styleHint(hint, option, widget, data);
    }
}

QSize Look::sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &size,
                             const QWidget *widget) const
{
    switch (type) {
    case CT_PushButton: {
        const auto *button = qstyleoption_cast<const QStyleOptionButton *>(option);
        int width = 2 * Metric::controlPadding + button->fontMetrics.horizontalAdvance(button->text);
        if (!button->icon.isNull())
            width += button->iconSize.width() + (button->text.isEmpty() ? 0 : 6);
        if (button->features & QStyleOptionButton::HasMenu)
            width += arrowWidth - Metric::controlPadding + 4;
        const int minimum = button->text.isEmpty() || isSmall(widget) ? 0 : 64;
        return { qMax(width, minimum), heightOf(widget) };
    }
    case CT_LineEdit: return { size.width() + Metric::fieldPadding, heightOf(widget) };
    case CT_SpinBox: return { size.width() + 2 * Metric::fieldPadding + arrowWidth, heightOf(widget) };
    case CT_ComboBox: return { size.width() + 2 * Metric::fieldPadding + arrowWidth, heightOf(widget) };
    case CT_ToolButton: {
        const auto *button = qstyleoption_cast<const QStyleOptionToolButton *>(option);
        const int height = heightOf(widget);
        if (button->text.isEmpty() || button->toolButtonStyle == Qt::ToolButtonIconOnly)
            return { height + 4, height };
        const int icon = button->toolButtonStyle == Qt::ToolButtonTextBesideIcon ? Metric::icon + 6 : 0;
        return { button->fontMetrics.horizontalAdvance(button->text) + icon + 20, height };
    }
    case CT_MenuItem: {
        const auto *item = qstyleoption_cast<const QStyleOptionMenuItem *>(option);
        if (item->menuItemType == QStyleOptionMenuItem::Separator)
            return { 10, 9 };
        const bool hasMarks = item->menuHasCheckableItems || item->maxIconWidth > 0;
        return { size.width() + (hasMarks ? 32 : 10) + 24 + (item->text.contains('\t') ? 24 : 0), Metric::menuItem };
    }
    case CT_CheckBox:
    case CT_RadioButton:
        return { Metric::indicator + (size.width() > 0 ? Metric::gap + size.width() : 0),
                 qMax(size.height(), Metric::indicator + 4) };
    case CT_MenuBarItem: return { size.width() + 18, 24 };
    case CT_ItemViewItem:
        return QProxyStyle::sizeFromContents(type, option, size, widget).expandedTo({ 0, Metric::tableRow });
    case CT_HeaderSection: return QProxyStyle::sizeFromContents(type, option, size, widget) + QSize(Metric::gap, 0);
    case CT_TabBarTab: return { size.width() + 8, Metric::tabBar };
    default: return QProxyStyle::sizeFromContents(type, option, size, widget);
    }
}

QRect Look::subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const
{
    switch (element) {
    case SE_LineEditContents: {
        const auto *frame = qstyleoption_cast<const QStyleOptionFrame *>(option);
        if (frame && frame->lineWidth == 0)
            return option->rect; // inside a combo or spin box
        const bool hasIcon = widget && widget->findChild<QToolButton *>({}, Qt::FindDirectChildrenOnly);
        return option->rect.adjusted(hasIcon ? 1 : Metric::fieldPadding - 2, 1, -Metric::fieldPadding + 2,
                                     -1); // QLineEdit adds 2
    }
    case SE_PushButtonFocusRect: return option->rect;
    default: return QProxyStyle::subElementRect(element, option, widget);
    }
}

QRect Look::subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part,
                           const QWidget *widget) const
{
    const QRect rect = option->rect;
    const QRect arrow(rect.right() - arrowWidth + 1, rect.top(), arrowWidth, rect.height());
    if (control == CC_ComboBox) {
        if (part == SC_ComboBoxEditField)
            return rect.adjusted(Metric::fieldPadding - 2, 1, -arrowWidth, -1);
        if (part == SC_ComboBoxArrow)
            return arrow;
        if (part == SC_ComboBoxListBoxPopup)
            return rect.adjusted(-comboMenuInset - 24, 0, 8, 0); // so that its texts lie over the text of the box
    }
    if (control == CC_SpinBox) {
        if (part == SC_SpinBoxEditField)
            return rect.adjusted(Metric::fieldPadding - 2, 1, -arrowWidth, -1);
        if (part == SC_SpinBoxUp)
            return arrow.adjusted(0, 0, 0, -arrow.height() / 2);
        if (part == SC_SpinBoxDown)
            return arrow.adjusted(0, arrow.height() / 2, 0, 0);
    }
    if (control == CC_ScrollBar) {
        const auto *bar = qstyleoption_cast<const QStyleOptionSlider *>(option);
        const bool vertical = bar->orientation == Qt::Vertical;
        const int length = vertical ? rect.height() : rect.width();
        const int range = bar->maximum - bar->minimum;
        const int handle = range > 0
            ? qBound(qMin(32, length), int(qint64(length) * bar->pageStep / (qint64(range) + bar->pageStep)), length)
            : length;
        const int start = sliderPositionFromValue(bar->minimum, bar->maximum, bar->sliderPosition, length - handle,
                                                  bar->upsideDown);
        const auto along = [&](int from, int size) {
            return vertical ? QRect(rect.left(), rect.top() + from, rect.width(), size)
                            : QRect(rect.left() + from, rect.top(), size, rect.height());
        };
        switch (part) {
        case SC_ScrollBarGroove: return rect;
        case SC_ScrollBarSlider: return along(start, handle);
        case SC_ScrollBarSubPage: return along(0, start);
        case SC_ScrollBarAddPage: return along(start + handle, length - start - handle);
        default: return {}; // no buttons at the ends
        }
    }
    if (control == CC_GroupBox) {
        const auto *box = qstyleoption_cast<const QStyleOptionGroupBox *>(option);
        const int title = box->text.isEmpty() ? 0 : cardTitleHeight;
        const int shift = box->subControls & SC_GroupBoxCheckBox ? Metric::indicator + Metric::gap : 0;
        if (part == SC_GroupBoxCheckBox)
            return QRect(rect.left(), rect.top() + 1, Metric::indicator, Metric::indicator);
        if (part == SC_GroupBoxLabel)
            return QRect(rect.left() + 2 + shift, rect.top(), rect.width() - 2 - shift, title - 8);
        return rect.adjusted(0, title, 0, 0); // frame and contents
    }
    return QProxyStyle::subControlRect(control, option, part, widget);
}
