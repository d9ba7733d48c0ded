#include "ui/controls/CopyButton.h"

#include "ui/look/Symbols.h"

#include <QClipboard>
#include <QGuiApplication>

using namespace DesignTokens;

CopyButton::CopyButton(QString title, std::function<QString()> text, QWidget *parent)
    : QPushButton(parent),
      m_title(std::move(title))
{
    setProperty("small", true);
    setAutoDefault(false);
    setAccessibleName(m_title);
    setIconSize({ 12, 12 });
    // Room for both titles, so that its neighbours stay where they are.
    showCopied(true);
    const int copiedWidth = sizeHint().width();
    showCopied(false);
    setMinimumWidth(std::max(copiedWidth, sizeHint().width()));

    m_copiedTimer.setSingleShot(true);
    m_copiedTimer.setInterval(1500);
    connect(&m_copiedTimer, &QTimer::timeout, this, [this] { showCopied(false); });
    connect(this, &QPushButton::clicked, this, [this, text = std::move(text)] {
        const QString copied = text();
        if (copied.isEmpty()) // it may still be loading
            return;
        QGuiApplication::clipboard()->setText(copied);
        showCopied(true);
        m_copiedTimer.start();
    });
}

void CopyButton::showCopied(bool isCopied)
{
    setText(isCopied ? "Copied" : m_title);
    setIcon(isCopied ? symbol("checkmark", Color::systemGreen) : symbol("doc.on.doc"));
}
