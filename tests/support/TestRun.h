#pragma once

#include <QString>

/// What the test programs and benchmarks of one run share. A program that is started by itself is a run of its own.
namespace TestRun {

/// Before the application object: gives the program a home of its own, far from the developer's settings, key ring
/// and SSH agent, and chooses the platform "offscreen" unless BRINDLE_TEST_PLATFORM names another.
void begin();

/// Gives the program empty folders for its data and settings. Done before each test.
void renewHome();

/// Gone with the run, however it ends.
QString folder();
/// A new empty folder inside it.
QString makeFolder();

QString sourceFolder();
QString buildFolder();

/// A port on 127.0.0.1 on which nothing listens, and which no other test is given.
int freePort();

struct Server {
    /// Holds its files and its "log".
    QString folder;
    int port = 0;
    /// For tests that stop or kill a server of their own.
    qint64 processGroup = 0;
};

/// Starts tests/support/servers/SCRIPT as `SCRIPT FOLDER PORT ARGUMENTS…` inside FOLDER, with NPM_PACKAGES set, and
/// returns once it listens on PORT or has made the file "ready". The script stays in the foreground.
Server startServer(const QString &script, const QStringList &arguments = {});

/// The same, but once for the whole run: whoever asks first starts it.
Server sharedServer(const QString &script);

}
