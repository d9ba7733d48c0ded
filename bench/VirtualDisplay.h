#pragma once

#include "platform/Error.h"

#include <QProcess>

/// An X server of its own, which this program and those that it starts from now on use.
class VirtualDisplay {
public:
    VirtualDisplay()
    {
        m_server.start("Xvfb", { "-displayfd", "1", "-screen", "0", "1600x1000x24", "-nolisten", "tcp" });
        if (!m_server.waitForReadyRead())
            throw Error("Xvfb did not start");
        qputenv("DISPLAY", ':' + m_server.readLine().trimmed());
        qputenv("QT_QPA_PLATFORM", "xcb");
    }

    ~VirtualDisplay()
    {
        m_server.terminate();
        m_server.waitForFinished();
    }

private:
    QProcess m_server;
};
