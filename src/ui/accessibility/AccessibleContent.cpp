#include "ui/accessibility/AccessibleContent.h"

#include <QAbstractItemView>
#include <QAccessibleWidget>
#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QPointer>

namespace {

using Contents = QHash<const QObject *, AccessibleContent>;

Contents &contents()
{
    static Contents contents;
    return contents;
}

class PartInterface final : public QAccessibleInterface, public QAccessibleActionInterface {
public:
    PartInterface(QWidget *widget, const AccessibleContent &content, int index)
        : m_widget(widget),
          m_content(content),
          m_index(index)
    {
    }

    bool isValid() const override { return m_widget && m_index < m_content.partCount(); }
    QObject *object() const override { return nullptr; }
    QAccessibleInterface *parent() const override { return QAccessible::queryAccessibleInterface(m_widget); }
    QAccessibleInterface *child(int) const override { return nullptr; }
    QAccessibleInterface *childAt(int, int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface *) const override { return -1; }

    QString text(QAccessible::Text kind) const override
    {
        const AccessiblePart part = now();
        return kind == QAccessible::Name ? part.name : kind == QAccessible::Description ? part.description : QString();
    }
    void setText(QAccessible::Text, const QString &) override { }

    QRect rect() const override
    {
        const QRect place = now().place;
        return isValid() ? QRect(m_widget->mapToGlobal(place.topLeft()), place.size()) : QRect();
    }
    QAccessible::Role role() const override { return now().role; }

    QAccessible::State state() const override
    {
        QAccessible::State state;
        if (!isValid()) {
            state.invalid = true;
            return state;
        }
        const AccessiblePart part = now();
        state.disabled = !m_widget->isEnabled();
        state.invisible = !m_widget->isVisible();
        state.offscreen = !m_widget->rect().intersects(part.place);
        state.focusable = bool(m_content.pressPart);
        // A list that never has the keyboard is steered from a field.
        state.focused = part.isSelected && (m_widget->hasFocus() || m_widget->focusPolicy() == Qt::NoFocus);
        if (part.role == QAccessible::RadioButton) {
            state.checkable = true;
            state.checked = part.isSelected;
        } else if (part.role == QAccessible::ListItem) {
            state.selectable = true;
            state.selected = part.isSelected;
        }
        return state;
    }

    void *interface_cast(QAccessible::InterfaceType type) override
    {
        return type == QAccessible::ActionInterface && m_content.pressPart
            ? static_cast<QAccessibleActionInterface *>(this)
            : nullptr;
    }
    QStringList actionNames() const override { return { pressAction() }; }
    void doAction(const QString &name) override
    {
        if (name == pressAction() && isValid() && m_widget->isEnabled())
            m_content.pressPart(m_index);
    }
    QStringList keyBindingsForAction(const QString &) const override { return {}; }

private:
    AccessiblePart now() const { return isValid() ? m_content.part(m_index) : AccessiblePart(); }

    QPointer<QWidget> m_widget;
    const AccessibleContent &m_content; // of the interface that owns this one
    int m_index;
};

class ContentInterface final : public QAccessibleWidget {
public:
    ContentInterface(QWidget *widget, AccessibleContent content)
        : QAccessibleWidget(widget, content.role),
          m_content(std::move(content))
    {
    }
    ~ContentInterface() override
    {
        for (const QAccessible::Id part : std::as_const(m_parts))
            QAccessible::deleteAccessibleInterface(part);
    }

    int childCount() const override
    {
        return m_content.partCount ? m_content.partCount() : QAccessibleWidget::childCount();
    }
    QAccessibleInterface *child(int index) const override
    {
        if (!m_content.partCount)
            return QAccessibleWidget::child(index);
        if (index < 0 || index >= childCount())
            return nullptr;
        if (!m_parts.contains(index)) {
            m_parts.insert(index,
                           QAccessible::registerAccessibleInterface(new PartInterface(widget(), m_content, index)));
        }
        return QAccessible::accessibleInterface(m_parts.value(index));
    }
    int indexOfChild(const QAccessibleInterface *child) const override
    {
        if (!m_content.partCount)
            return QAccessibleWidget::indexOfChild(child);
        return child ? m_parts.key(QAccessible::uniqueId(const_cast<QAccessibleInterface *>(child)), -1) : -1;
    }
    QAccessibleInterface *childAt(int x, int y) const override
    {
        if (!m_content.partCount)
            return QAccessibleWidget::childAt(x, y);
        for (int index = 0; index < childCount(); ++index) {
            if (m_content.part(index).place.contains(widget()->mapFromGlobal(QPoint(x, y))))
                return child(index);
        }
        return nullptr;
    }
    QAccessibleInterface *focusChild() const override
    {
        if (!m_content.partCount || !widget()->hasFocus())
            return QAccessibleWidget::focusChild();
        for (int index = 0; index < childCount(); ++index) {
            if (m_content.part(index).isSelected)
                return child(index);
        }
        return const_cast<ContentInterface *>(this);
    }

    QAccessible::State state() const override
    {
        QAccessible::State state = QAccessibleWidget::state();
        if (m_content.isSelected) {
            state.selectable = true;
            state.selected = m_content.isSelected();
        }
        return state;
    }

    QStringList actionNames() const override
    {
        return m_content.press ? QStringList { pressAction() } : QAccessibleWidget::actionNames();
    }
    void doAction(const QString &name) override
    {
        if (name != pressAction() || !m_content.press)
            QAccessibleWidget::doAction(name);
        else if (widget()->isEnabled())
            m_content.press();
    }

private:
    AccessibleContent m_content;
    mutable QHash<int, QAccessible::Id> m_parts;
};

class ComboBoxInterface final : public QAccessibleWidget {
public:
    explicit ComboBoxInterface(QComboBox *box) : QAccessibleWidget(box, QAccessible::ComboBox) { }

    /// On Linux a reader learns of a new value through the name.
    QString text(QAccessible::Text kind) const override
    {
        const QString value = box()->currentText(), text = QAccessibleWidget::text(kind);
        if (kind == QAccessible::Value || (kind == QAccessible::Name && text.isEmpty()))
            return value;
        if (kind != QAccessible::Name)
            return text;
        return text.chopped(text.endsWith(':') ? 1 : 0) + ": " + value;
    }

    QAccessible::State state() const override
    {
        QAccessible::State state = QAccessibleWidget::state();
        state.expandable = true;
        state.expanded = box()->view()->isVisible();
        state.hasPopup = true;
        state.editable = box()->isEditable();
        return state;
    }

    int childCount() const override { return box()->isEditable() ? 2 : 1; }
    QAccessibleInterface *child(int index) const override
    {
        QWidget *const children[] = { box()->view(), box()->lineEdit() };
        return index >= 0 && index < childCount() ? QAccessible::queryAccessibleInterface(children[index]) : nullptr;
    }
    int indexOfChild(const QAccessibleInterface *child) const override
    {
        return !child ? -1 : child->object() == box()->view() ? 0 : child->object() == box()->lineEdit() ? 1 : -1;
    }
    QAccessibleInterface *childAt(int, int) const override { return nullptr; }

    QStringList actionNames() const override { return { showMenuAction(), pressAction() }; }
    void doAction(const QString &name) override
    {
        if (!box()->isEnabled() || !actionNames().contains(name))
            return;
        if (box()->view()->isVisible())
            box()->hidePopup();
        else
            box()->showPopup();
    }

private:
    QComboBox *box() const { return static_cast<QComboBox *>(widget()); }
};

/// Qt has no role for a plain widget. Some readers pass over what has none, also where it is a window or has a name.
class PlainWidgetInterface final : public QAccessibleWidget {
public:
    using QAccessibleWidget::QAccessibleWidget;

    QAccessible::Role role() const override
    {
        if (widget()->windowType() == Qt::Window)
            return QAccessible::Window;
        return widget()->accessibleName().isEmpty() ? QAccessibleWidget::role() : QAccessible::Grouping;
    }
};

/// Asked for each class of the object, from its own up to QObject, until there is an answer from here or from Qt.
QAccessibleInterface *makeInterface(const QString &className, QObject *object)
{
    if (const auto content = contents().constFind(object); content != contents().constEnd())
        return new ContentInterface(static_cast<QWidget *>(object), *content);
    if (auto *box = qobject_cast<QComboBox *>(object))
        return new ComboBoxInterface(box);
    return className == "QWidget" ? new PlainWidgetInterface(static_cast<QWidget *>(object)) : nullptr;
}

}

void describeForReaders(QWidget *widget, AccessibleContent content)
{
    contents().insert(widget, std::move(content));
    QObject::connect(widget, &QObject::destroyed, [widget] { contents().remove(widget); });
}

void readPart(QWidget *widget, int part)
{
    QAccessibleEvent event(widget, QAccessible::Focus);
    if (part >= 0)
        event.setChild(part);
    QAccessible::updateAccessibility(&event);
}

QAccessibleInterface *partWithKeyboard(QWidget *control)
{
    QAccessibleInterface *spoken = QAccessible::queryAccessibleInterface(control);
    QAccessibleInterface *part = spoken->focusChild();
    if (const auto *view = qobject_cast<QAbstractItemView *>(control); view && view->currentIndex().isValid()) {
        const QPoint center = view->visualRect(view->currentIndex()).center();
        const QPoint place = view->viewport()->mapToGlobal(center);
        part = spoken->childAt(place.x(), place.y());
    }
    return part ? part : spoken;
}

void readSelection(QWidget *widget)
{
    QAccessibleEvent event(widget, QAccessible::Selection);
    QAccessible::updateAccessibility(&event);
}

void nameControlsForReaders()
{
    QAccessible::installFactory(makeInterface);
    QObject::connect(qApp, &QApplication::focusChanged, [](QWidget *, QWidget *control) {
        if (!control || !QAccessible::isActive())
            return;
        const auto read = [control] {
            if (!control->hasFocus())
                return;
            QAccessibleEvent event(partWithKeyboard(control), QAccessible::Focus);
            QAccessible::updateAccessibility(&event);
        };
        // Qt goes on to name the control, and after it each one that has handed the keyboard on.
        QMetaObject::invokeMethod(control, read, Qt::QueuedConnection);
    });
}
