#include "inspectors/json/JSONInspectorPopover.h"

#include "inspectors/json/JSONInspectorBody.h"
#include "platform/Settings.h"

static QSize rememberedSize(const QByteArray &key)
{
    const QSize size = settings().value(SettingKey<QSize> { key.constData() });
    return size.expandedTo(JSONInspectorBody::smallestSize) == size ? size : QSize(480, 360);
}

JSONInspectorPopover::JSONInspectorPopover(JSONInspectorSurface surface)
    : m_sizeKey("JSONInspectorSize." + rawValue(surface).toUtf8())
{
}

void JSONInspectorPopover::show(const QString &rawJSON, bool isExtended, QWidget *view, const QRect &place)
{
    auto *body = new JSONInspectorBody(rawJSON, isExtended, rememberedSize(m_sizeKey));
    Popover *popover = present(body, view, place);
    QObject::connect(body, &JSONInspectorBody::closeRequested, popover, &QWidget::close);
    QObject::connect(popover, &Popover::closed, body, [body, key = m_sizeKey, openedSize = body->size()] {
        if (body->size() != openedSize)
            settings().setValue(SettingKey<QSize> { key.constData() }, body->size());
    });
}
