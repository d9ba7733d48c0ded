#pragma once

#include <QCoroTask>
#include <QWidget>

class InspectorFooter;
class InspectorTextView;

/// A JSON value, indented and coloured, over a footer with its measures and a grip to resize the popover. `isExtended` is as
/// for JSONExtendedRenderer.
class JSONInspectorBody final : public QWidget {
    Q_OBJECT
public:
    static constexpr QSize smallestSize { 360, 240 };

    JSONInspectorBody(const QString &rawJSON, bool isExtended, QSize preferredSize, QWidget *parent = nullptr);

    QSize sizeHint() const override { return m_preferredSize; }

signals:
    void closeRequested();

private:
    QCoro::Task<> showJSON(QString rawJSON, bool isExtended);

    QSize m_preferredSize;
    InspectorTextView *m_textView;
    InspectorFooter *m_footer;
};
