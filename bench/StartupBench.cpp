// From the start of the program to a window that answers, and its memory at rest, beside sqlitebrowser.

#include "Measuring.h"
#include "VirtualDisplay.h"
#include "connections/ConnectionManager.h"
#include "support/TestRun.h"
#include "tabs/TabPersistenceController.h"
#include "tabs/TabsCoordinator.h"

#include <QCoreApplication>
#include <QProcess>
#include <QThread>
#include <poll.h>
#include <xcb/xcb.h>

namespace {

/// A display of its own, on which it sees each window that appears.
class VirtualScreen {
public:
    VirtualScreen()
    {
        m_connection = xcb_connect(nullptr, nullptr);
        const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(m_connection)).data->root;
        const uint32_t mask = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        xcb_change_window_attributes(m_connection, root, XCB_CW_EVENT_MASK, &mask);
        m_protocols = atom("WM_PROTOCOLS");
        m_ping = atom("_NET_WM_PING");
    }

    ~VirtualScreen() { xcb_disconnect(m_connection); }

    void waitForUsableWindow()
    {
        const xcb_window_t window = next<xcb_map_notify_event_t>(XCB_MAP_NOTIFY).window;
        // The first answer may overtake the painting that was asked for before it; the second cannot.
        ping(window);
        ping(window);
    }

private:
    xcb_atom_t atom(std::string_view name)
    {
        const auto request = xcb_intern_atom(m_connection, 0, uint16_t(name.size()), name.data());
        const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&free)> reply(
            xcb_intern_atom_reply(m_connection, request, nullptr), free);
        return reply->atom;
    }

    template <typename Event> Event next(int type)
    {
        xcb_flush(m_connection);
        for (;;) {
            const std::unique_ptr<xcb_generic_event_t, decltype(&free)> event(xcb_poll_for_event(m_connection), free);
            if (event && (event->response_type & 0x7F) == type)
                return *reinterpret_cast<const Event *>(event.get());
            if (pollfd socket { xcb_get_file_descriptor(m_connection), POLLIN, 0 };
                !event && poll(&socket, 1, 30'000) == 0)
                throw Error("No window answered");
        }
    }

    void ping(xcb_window_t window)
    {
        const xcb_client_message_event_t message { .response_type = XCB_CLIENT_MESSAGE,
                                                   .format = 32,
                                                   .window = window,
                                                   .type = m_protocols,
                                                   .data = { .data32 = { m_ping, XCB_CURRENT_TIME, window } } };
        xcb_send_event(m_connection, 0, window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char *>(&message));
        while (next<xcb_client_message_event_t>(XCB_CLIENT_MESSAGE).data.data32[0] != m_ping) { }
    }

    VirtualDisplay m_display;
    xcb_connection_t *m_connection = nullptr;
    xcb_atom_t m_protocols = 0;
    xcb_atom_t m_ping = 0;
};

struct Contestant {
    QString program;
    double idleMegabytes = 0;

    double millisecondsToStart(VirtualScreen &screen)
    {
        QProcess process;
        const double time = millisecondsOf([&] {
            process.start(program, QStringList());
            screen.waitForUsableWindow();
        });
        QThread::msleep(700);
        idleMegabytes = memoryMegabytes("VmRSS", QString::number(process.processId()));
        process.terminate();
        process.waitForFinished();
        return time;
    }
};

/// What a user comes back to: 20 connections with five SQL tabs each.
void leaveWorkBehind()
{
    ConnectionManager connections;
    TabsCoordinator tabs;
    TabPersistenceController persistence(tabs);
    for (int number = 1; number <= 20; ++number) {
        const Connection connection { .name = "Shop " + QString::number(number), .host = "127.0.0.1", .port = 5432 };
        connections.saveConnection(connection);
        tabs.activateConnection(connection.id);
        for (int tab = 1; tab < 5; ++tab) {
            tabs.openTab(TabKind::sql());
            tabs.updatePayload(
                tabs.activeTab()->id,
                SQLPayload { QString("SELECT id, total FROM orders WHERE total > 500;\n").repeated(50) });
        }
    }
    persistence.saveNow();
}

void printRatio(double ratio)
{
    printFigure("Brindle / sqlitebrowser, the limit", ratio, "x", Aim::atMost, 0.6);
    printFigure("Brindle / sqlitebrowser, the goal", ratio, "x", Aim::atMost, 0.5);
}

}

int main(int argc, char **argv)
try {
    TestRun::begin();
    const QCoreApplication application(argc, argv);
    leaveWorkBehind();
    VirtualScreen screen;
    Contestant ours { TestRun::buildFolder() + "/Brindle" };
    Contestant reference { "sqlitebrowser" };
    const QList<double> times = mediansInTurn(
        { [&] { return ours.millisecondsToStart(screen); }, [&] { return reference.millisecondsToStart(screen); } }, 9);

    printHeading("From start to a usable window, warm");
    printFigure("sqlitebrowser, empty", times[1], "ms");
    printFigure("Brindle, with 20 connections and 100 tabs", times[0], "ms", Aim::atMost, 200);
    printRatio(times[0] / times[1]);
    printHeading("Memory at rest");
    printFigure("sqlitebrowser", reference.idleMegabytes, "MB");
    printFigure("Brindle", ours.idleMegabytes, "MB", Aim::atMost, 90);
    printRatio(ours.idleMegabytes / reference.idleMegabytes);
} catch (const std::exception &error) {
    // Caught, so that the programs that were started are ended.
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
}
