// The sidebar over a schema of 10,000 tables: showing it, and each key of a filter up to the finished picture.

#include "Measuring.h"
#include "connections/ConnectionManager.h"
#include "model/NotificationNames.h"
#include "sidebar/SidebarContainerViewController.h"
#include "support/TestRun.h"
#include "ui/look/Look.h"

#include <QApplication>
#include <QLineEdit>
#include <QSortFilterProxyModel>
#include <QStandardItemModel>
#include <QTreeView>

namespace {

constexpr int tableCount = 10'000;
/// Three frames: below that, typing feels immediate.
constexpr double keyLimit = 50;

SchemaInfo makeSchema(int schemaCount)
{
    const QStringList words { "orders", "customers", "invoices", "events", "products", "payments", "audit" };
    SchemaInfo schema;
    for (int number = 0; number < schemaCount; ++number)
        schema.schemas.append({ .name = QString("tenant_%1").arg(number) });
    for (int number = 0; number < tableCount; ++number) {
        SchemaEntry &entry = schema.schemas[number % schemaCount];
        TableInfo table { .name = QString("%1_%2").arg(words[number % words.size()]).arg(number),
                          .schema = entry.name };
        for (const char *name : { "id", "name", "status", "amount", "currency", "owner_id", "parent_id", "note",
                                  "created_at", "updated_at" })
            table.columns.append({ .name = name, .dataType = "character varying" });
        table.indexes.append({ .name = table.name + "_key", .isUnique = true });
        entry.tables.append(table);
    }
    return schema;
}

/// For each key of a table's name, of a column that every table has, and of a text that nothing has.
QList<double> typingTimes(QWidget &view, const std::function<void(const QString &)> &setFilter)
{
    QList<double> times;
    for (const QString &word : QStringList { "orders_42", "created", "zebra" }) {
        for (qsizetype length = 0; length <= word.size(); ++length) {
            times << millisecondsOf([&] {
                setFilter(word.left(length));
                view.repaint();
            });
        }
    }
    return times;
}

/// Qt's stock filter over the same rows, with nothing opened but the schemas.
QList<double> stockTypingTimes(const SchemaInfo &schema)
{
    QStandardItemModel model;
    for (const SchemaEntry &entry : schema.schemas) {
        auto *schemaItem = new QStandardItem(entry.name);
        for (const TableInfo &table : entry.tables) {
            auto *tableItem = new QStandardItem(table.name);
            for (const ColumnDefinition &column : table.columns)
                tableItem->appendRow(new QStandardItem(column.name + " — " + column.dataType));
            schemaItem->appendRow(tableItem);
        }
        model.appendRow(schemaItem);
    }
    QSortFilterProxyModel proxy;
    proxy.setSourceModel(&model);
    proxy.setRecursiveFilteringEnabled(true);
    proxy.setFilterCaseSensitivity(Qt::CaseInsensitive);
    QTreeView view;
    view.setUniformRowHeights(true);
    view.setModel(&proxy);
    view.show();
    return typingTimes(view, [&](const QString &text) {
        proxy.setFilterFixedString(text);
        view.expandToDepth(0);
    });
}

void measure(int schemaCount)
{
    printHeading(QString("10,000 tables of 10 columns, schemas: %1").arg(schemaCount));
    const SchemaInfo schema = makeSchema(schemaCount);
    ConnectionManager manager;
    SidebarContainerViewController sidebar(manager);
    sidebar.resize(256, 800);
    sidebar.show();
    QApplication::processEvents();

    const double showing = millisecondsOf([&] {
        notifications().post(brindleConnected, { {}, schema });
        QApplication::processEvents();
    });
    printFigure("showing the schema", showing, "ms", Aim::atMost, 100);
    auto *field = sidebar.findChild<QLineEdit *>("schemaFilter");
    const QList<double> times = typingTimes(sidebar, [field](const QString &text) { field->setText(text); });
    printFigure("a key in the filter, median", percentile(times, 0.5), "ms", Aim::atMost, keyLimit);
    printFigure("a key in the filter, worst", percentile(times, 1), "ms", Aim::atMost, 2 * keyLimit);
    const QList<double> stockTimes = stockTypingTimes(schema);
    printFigure("QSortFilterProxyModel, median", percentile(stockTimes, 0.5), "ms");
    printFigure("QSortFilterProxyModel, worst", percentile(stockTimes, 1), "ms");
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    QApplication application(argc, argv);
    Look::apply(Look::Appearance::Light);
    for (const int schemaCount : { 1, 500 })
        measure(schemaCount);
}
