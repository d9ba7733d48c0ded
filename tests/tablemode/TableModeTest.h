#pragma once

#include "support/SQLTestDatabase.h"
#include "support/ShownGrid.h"
#include "support/Widgets.h"
#include "tablemode/TableModeViewController.h"
#include "ui/controls/SegmentedPicker.h"
#include "ui/feedback/ErrorBannerView.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>

/// Table mode on screen, over a database of the kind that is the test's parameter.
class TableModeTest : public testing::TestWithParam<DatabaseType> {
protected:
    /// "items": 450 rows. Every tenth has no `lot`, the others one of three.
    static QString items()
    {
        QStringList rows;
        for (int id = 1; id <= 450; ++id)
            rows << QString("(%1, 'item %1', %2)").arg(id).arg(id % 10 ? QString::number(id % 3) : "NULL");
        return "CREATE TABLE items (id INTEGER PRIMARY KEY, name VARCHAR(40) NOT NULL, lot INTEGER);"
               "INSERT INTO items VALUES "
            + rows.join(',') + ';';
    }

    TableModeTest() { showAndActivate(&view, 1040, 560); }

    void open(const QString &setUp, const QString &table)
    {
        database.emplace(GetParam(), setUp);
        load(table);
    }
    TableInfo describe(const QString &table) const
    {
        return *wait(database->engine->fetchSchema()).find(database->schema(), table);
    }
    void load(const QString &table, const QString &initialFilter = {})
    {
        view.loadTable(describe(table), database->engine, initialFilter);
        settle();
    }
    void settle()
    {
        ASSERT_TRUE(eventually([this] { return !view.isBusy(); }));
    }
    void press(const QString &button)
    {
        clickButton(&view, button);
        settle();
    }
    void discardRow()
    {
        clickButton(&view, "Close row");
        if (QDialog *question = frontSheet())
            clickButton(question, "Discard");
        ASSERT_TRUE(eventually([this] { return !findButton(&view, "Close row"); }));
        settle();
    }

    /// The last visible control of this accessible name; null when there is none.
    template <typename Control = QLineEdit> Control *control(const QString &name) const
    {
        Control *found = nullptr;
        for (Control *each : view.findChildren<Control *>()) {
            if (each->isVisible() && each->accessibleName() == name)
                found = each;
        }
        return found;
    }
    void type(const QString &name, const QString &text) const
    {
        QLineEdit *field = control(name);
        ASSERT_TRUE(field) << name;
        field->selectAll();
        field->insert(text);
    }
    void addFilter(const QString &column, const QString &op, const QString &value)
    {
        if (!findButton(&view, "Add filter"))
            press("Filter");
        press("Add filter");
        control<QComboBox>("Column")->setCurrentText(column);
        control<QComboBox>("Operator")->setCurrentText(op);
        type("Value", value);
    }
    void applyFilter(const QString &column, const QString &op, const QString &value)
    {
        addFilter(column, op, value);
        QTest::keyClick(control("Value"), Qt::Key_Return);
        settle();
    }
    void sortBy(int column)
    {
        grid.clickHeader(column);
        settle();
    }
    void pickTab(TableViewTab tab) const { emit view.findChild<SegmentedPicker *>()->picked(int(tab)); }

    bool shows(const QString &text) const { return visibleTexts(&view).contains(text); }
    QString shownSQL() const { return visibleTexts(&view).filter("SELECT").value(0); }
    QString error() const
    {
        const auto *banner = control<ErrorBannerView>("Query error");
        return banner ? visibleTexts(banner).value(0) : QString();
    }

    std::optional<SQLTestDatabase> database;
    TableModeViewController view;
    ShownGrid grid { &view };
};
