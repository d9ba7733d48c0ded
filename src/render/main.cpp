// brindle-render PAGE.html OUT.pdf
//
// Prints a page on Letter paper. It is a program of its own so that Brindle need not load a web engine. The page may be
// hostile: its scripts do not run, and it reaches neither files nor the network.

#include <QDir>
#include <QFile>
#include <QGuiApplication>
#include <QPageLayout>
#include <QTimer>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWebEngineUrlRequestInterceptor>
#include <csignal>
#include <cstdio>
#include <unistd.h>

namespace {

enum ExitCode { printed = 0, notPrinted = 1, notLoaded = 2, standsStill = 3, wrongUsage = 64 };

/// Laying a large table out for a screen that nobody sees, again after each change, takes longer than printing it.
constexpr const char *hideFromScreen = R"(
    const sheet = new CSSStyleSheet();
    sheet.replaceSync('@media screen { body { display: none } }');
    document.adoptedStyleSheets = [sheet];
)";

/// Paper has no scroll bars, so in a table that is too wide for it long words are broken, and if that is not enough it
/// is shrunk. 720 pixels lie between the margins.
constexpr const char *fitTablesToPaper = R"(
    document.body.style.cssText = 'display: block; width: 720px; padding: 0; margin: 0';
    const findWideTables = () => Array.from(document.querySelectorAll('table'), table => {
        const padding = 2 * parseFloat(getComputedStyle(table.parentElement).paddingLeft);
        return [table, (table.parentElement.clientWidth - padding) / table.offsetWidth];
    }).filter(([, share]) => share < 1);

    const columns = findWideTables().flatMap(([table]) => Array.from(table.rows[0].cells, cell => [cell, cell.offsetWidth + 1]));
    for (const [cell, width] of columns) {
        cell.style.minWidth = Math.min(width, 240) + 'px';
        cell.closest('table').style.overflowWrap = 'anywhere';
    }
    const shares = findWideTables();
    document.body.style.display = '';
    for (const [table, share] of shares)
        table.style.zoom = share * 0.97;
)";

class OnlyThePage final : public QWebEngineUrlRequestInterceptor {
public:
    explicit OnlyThePage(QUrl page) : m_page(std::move(page)) { }

    void interceptRequest(QWebEngineUrlRequestInfo &request) override
    {
        const bool isPage = request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeMainFrame;
        request.block(isPage ? request.requestUrl() != m_page : request.requestUrl().scheme() != "data");
    }

private:
    QUrl m_page;
};

/// Stays with what it has loaded first, whatever that asks for.
class FixedPage final : public QWebEnginePage {
public:
    using QWebEnginePage::QWebEnginePage;

protected:
    bool acceptNavigationRequest(const QUrl &, NavigationType, bool) override
    {
        return !std::exchange(m_hasNavigated, true);
    }

private:
    bool m_hasNavigated = false;
};

void print(QWebEnginePage &page, const QString &path)
{
    const QPageLayout letter(QPageSize(QPageSize::Letter), QPageLayout::Portrait, { 36, 36, 36, 36 });
    const auto write = [path](const QByteArray &pdf) {
        QFile file(path);
        const bool isWritten = file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) && file.write(pdf) == pdf.size();
        QCoreApplication::exit(isWritten && !pdf.isEmpty() ? printed : notPrinted);
    };
    // Scripts of this world run although the page's own do not.
    page.runJavaScript(fitTablesToPaper, QWebEngineScript::ApplicationWorld,
                       [&page, write, letter](const QVariant &) { page.printToPdf(write, letter); });
}

/// What this program and the web engine's, which are in its process group, have had of the processors until now.
qint64 processorTime()
{
    qint64 ticks = 0;
    for (const QString &process : QDir("/proc").entryList({ "[0-9]*" }, QDir::Dirs)) {
        QFile file("/proc/" + process + "/stat");
        if (!file.open(QIODevice::ReadOnly))
            continue;
        const QByteArray line = file.readAll();
        const QByteArrayList fields = line.mid(line.lastIndexOf(')') + 2).split(' '); // the name may hold anything
        if (fields.value(2).toInt() == getpgrp())
            ticks += fields.value(11).toLongLong() + fields.value(12).toLongLong();
    }
    return ticks;
}

/// A large page may take minutes. It has failed only if nobody works on it any more.
void endWhenNothingMoves(QObject *owner)
{
    auto *watch = new QTimer(owner);
    QObject::connect(watch, &QTimer::timeout, owner, [last = processorTime(), idleSeconds = 0]() mutable {
        // The watch itself takes a tick now and then.
        const qint64 now = processorTime();
        idleSeconds = now - std::exchange(last, now) > 2 ? 0 : idleSeconds + 1;
        if (idleSeconds < 30)
            return;
        // An engine that hangs cannot be taken down in order.
        signal(SIGTERM, SIG_IGN);
        kill(0, SIGTERM);
        _exit(standsStill);
    });
    watch->start(std::chrono::seconds(1));
}

}

int main(int argc, char **argv)
{
    if (argc != 3) {
        std::fputs("Usage: brindle-render PAGE.html OUT.pdf\n", stderr);
        return wrongUsage;
    }
    const QUrl url = QUrl::fromLocalFile(QFile::decodeName(argv[1]));
    const QString pdfPath = QFile::decodeName(argv[2]);

    qputenv("QT_QPA_PLATFORM", "offscreen");
    qunsetenv("QT_QPA_PLATFORMTHEME");
    // Connections that are opened ahead of a request pass no interceptor; with these rules they find no address. And a
    // page without a window would get less than its share of a busy processor.
    qputenv(
        "QTWEBENGINE_CHROMIUM_FLAGS",
        R"(--disable-gpu --disable-renderer-backgrounding --no-proxy-server "--host-resolver-rules=MAP * ~NOTFOUND")");
    QGuiApplication application(argc, argv);

    OnlyThePage interceptor(url);
    QWebEngineProfile profile;
    profile.setUrlRequestInterceptor(&interceptor);
    for (const auto attribute :
         { QWebEngineSettings::JavascriptEnabled, QWebEngineSettings::LocalContentCanAccessRemoteUrls,
           QWebEngineSettings::LocalContentCanAccessFileUrls })
        profile.settings()->setAttribute(attribute, false);

    QWebEngineScript hiding;
    hiding.setSourceCode(hideFromScreen);
    hiding.setInjectionPoint(QWebEngineScript::DocumentCreation);
    hiding.setWorldId(QWebEngineScript::ApplicationWorld);

    FixedPage page(&profile);
    page.scripts().insert(hiding);
    QObject::connect(&page, &QWebEnginePage::renderProcessTerminated, [] { QCoreApplication::exit(notPrinted); });
    QObject::connect(
        &page, &QWebEnginePage::loadFinished, &page,
        [&](bool isLoaded) { isLoaded ? print(page, pdfPath) : QCoreApplication::exit(notLoaded); },
        Qt::SingleShotConnection);
    endWhenNothingMoves(&page);
    page.load(url);
    return application.exec();
}
