#pragma once

#include "app/AppDelegate.h"
#include "support/OutlineUser.h"
#include "support/Testing.h"
#include "support/Widgets.h"

#include <QPlainTextEdit>
#include <QTableView>

class TabViewController;

/// The whole program in this process, used through its widgets and keys alone.
class AppTest : public testing::Test, protected OutlineUser {
protected:
    void start();
    /// After a request to quit.
    void waitForEnd();

    /// Before the start: saves a connection to a new SQLite file whose table "fruit" has three rows.
    static void saveOrchard(const QString &name);
    /// Through the switcher.
    void connectTo(const QString &name);
    void waitUntilConnectedTo(const QString &name);

    /// Without a window manager nobody gives the keyboard back after a sheet.
    void activate();
    /// Clicks a button of the topmost sheet, and returns when that has gone.
    void answer(const QString &button);
    /// To whatever has the focus.
    static void press(const QString &keys);
    static void type(const QString &text);
    /// Types over the text of the visible editor.
    void write(const QString &sql);
    /// Returns when the outcome is shown.
    void run(const QString &sql);
    void waitUntilIdle() const;

    TabViewController *visibleTab() const;
    QStringList tabTitles() const;
    QPlainTextEdit *editor() const;
    /// Waits until the visible tab shows rows.
    QTableView *grid() const;
    QString cell(int row, int column) const;
    /// Waits for a label with this text.
    [[nodiscard]] bool shows(const QString &text) const;

    std::optional<AppDelegate> app;
    QWidget *window = nullptr;
    bool hasEnded = false;
};
