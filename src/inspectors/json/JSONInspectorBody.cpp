#include "inspectors/json/JSONInspectorBody.h"

#include "inspectors/InspectorControls.h"
#include "inspectors/InspectorTextView.h"
#include "model/CountText.h"
#include "ui/Labels.h"

#include <QPushButton>
#include <QSizeGrip>

JSONInspectorBody::JSONInspectorBody(const QString &rawJSON, QSize preferredSize, QWidget *parent)
    : QWidget(parent),
      m_preferredSize(preferredSize)
{
    JSONRenderedDocument document = JSONExtendedRenderer::render(rawJSON);
    const QString measures
        = counted(rawJSON.toUtf8().size(), "byte") + " · " + counted(document.text.count('\n') + 1, "line");
    auto *textView = new InspectorTextView;
    textView->setContent(std::move(document));

    QPushButton *closeButton = makeSmallButton("Close");
    connect(closeButton, &QPushButton::clicked, this, &JSONInspectorBody::closeRequested);
    QPushButton *copyButton = makeCopyButton("Copy JSON", [rawJSON] { return rawJSON; });

    stackFlush(this, { textView, makeFooter(measures, { copyButton, closeButton, new QSizeGrip(this) }) });
    setMinimumSize(smallestSize);
    setFocusProxy(textView);
}
