#include "support/Browser.h"

#include "support/Testing.h"

#include <QDesktopServices>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <unistd.h>

static QNetworkReply *fetch(QNetworkAccessManager &network, const QUrl &page)
{
    network.setRedirectPolicy(QNetworkRequest::ManualRedirectPolicy);
    QNetworkReply *reply = network.get(QNetworkRequest(page));
    EXPECT_TRUE(eventually([reply] { return reply->isFinished(); }));
    return reply;
}

Browser::Browser() : m_turn(QString("/tmp/brindle-test-browser-%1.lock").arg(getuid()))
{
    m_turn.setStaleLockTime(0);
    while (!m_turn.tryLock())
        QTest::qSleep(50);
    QDesktopServices::setUrlHandler("http", this, "open");
}

Browser::~Browser() { QDesktopServices::unsetUrlHandler("http"); }

QUrl Browser::takePage()
{
    if (!eventually([this] { return hasPage(); }))
        throw Error("No page was opened");
    return m_pages.takeFirst();
}

QUrl Browser::redirectOf(const QUrl &page)
{
    QNetworkAccessManager network;
    return fetch(network, page)->header(QNetworkRequest::LocationHeader).toUrl();
}

QString Browser::visit(const QUrl &page)
{
    QNetworkAccessManager network;
    return fetch(network, page)->readAll();
}
