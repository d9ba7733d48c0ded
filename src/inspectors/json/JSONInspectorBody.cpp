#include "inspectors/json/JSONInspectorBody.h"

#include "inspectors/InspectorFooter.h"
#include "inspectors/InspectorTextView.h"
#include "platform/waiting/Await.h"
#include "platform/waiting/SerialQueue.h"
#include "platform/text/CountText.h"
#include "ui/Labels.h"
#include "ui/Layouts.h"
#include "ui/controls/CopyButton.h"

#include <QPushButton>
#include <QSizeGrip>

namespace {

struct Reading {
    JSONRenderedDocument document;
    QString measures;
};

Reading readingOf(const QString &rawJSON, bool isExtended)
{
    JSONRenderedDocument document = JSONExtendedRenderer::render(rawJSON, isExtended);
    const qsizetype lineCount = document.text.count('\n') + 1;
    return { std::move(document), counted(rawJSON.toUtf8().size(), "byte") + " · " + counted(lineCount, "line") };
}

}

JSONInspectorBody::JSONInspectorBody(const QString &rawJSON, bool isExtended, QSize preferredSize, QWidget *parent)
    : QWidget(parent),
      m_preferredSize(preferredSize),
      m_textView(new InspectorTextView)
{
    m_textView->setAccessibleName("Value");
    QPushButton *closeButton = makeSmallButton("Close");
    connect(closeButton, &QPushButton::clicked, this, &JSONInspectorBody::closeRequested);
    QPushButton *copyButton = new CopyButton("Copy", [rawJSON] { return rawJSON; });
    m_footer = new InspectorFooter("Reading…", { copyButton, closeButton, new QSizeGrip(this) });

    stackFlush(this, { m_textView, m_footer });
    setMinimumSize(smallestSize);
    setFocusProxy(m_textView);
    launch(showJSON(rawJSON, isExtended));
}

QCoro::Task<> JSONInspectorBody::showJSON(QString rawJSON, bool isExtended)
{
    // What is read within a frame is there when the popover opens.
    constexpr qsizetype longestReadAtOnce = 100'000;
    const auto read = [=] { return readingOf(rawJSON, isExtended); };
    Reading reading = rawJSON.size() <= longestReadAtOnce ? read() : co_await awaitFor(this, runInBackground(read));
    m_textView->setContent(std::move(reading.document));
    m_footer->setNote(reading.measures);
}
