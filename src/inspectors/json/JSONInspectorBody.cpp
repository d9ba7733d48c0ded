#include "inspectors/json/JSONInspectorBody.h"

#include "inspectors/InspectorControls.h"
#include "inspectors/InspectorTextView.h"

#include <QLocale>
#include <QPushButton>
#include <QSizeGrip>

static QString counted(qsizetype count, const QString &noun)
{
    return QLocale(QLocale::English).toString(count) + ' ' + noun + (count == 1 ? "" : "s");
}

JSONInspectorBody::JSONInspectorBody(const QString &rawJSON, QSize preferredSize, QWidget *parent)
    : QWidget(parent),
      m_preferredSize(preferredSize)
{
    auto *textView = new InspectorTextView;
    textView->setContent(JSONExtendedRenderer::render(rawJSON));
    const QString measures = counted(rawJSON.toUtf8().size(), "byte") + " · " + counted(textView->blockCount(), "line");

    QPushButton *closeButton = makeSmallButton("Close");
    connect(closeButton, &QPushButton::clicked, this, &JSONInspectorBody::closeRequested);
    QPushButton *copyButton = makeCopyButton("Copy JSON", [rawJSON] { return rawJSON; });

    stackFlush(this, { textView, makeFooter(measures, { copyButton, closeButton, new QSizeGrip(this) }) });
    setMinimumSize(smallestSize);
    setFocusProxy(textView);
}
