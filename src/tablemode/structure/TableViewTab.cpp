#include "tablemode/structure/TableViewTab.h"

#include "tablemode/structure/TableDDLView.h"
#include "tablemode/structure/TableForeignKeysView.h"
#include "tablemode/structure/TableIndexesView.h"
#include "tablemode/structure/TableStructureView.h"

QWidget *makeStructureView(TableViewTab tab, const TableInfo &table, DatabaseType type,
                           std::shared_ptr<SQLDatabaseEngine> engine)
{
    switch (tab) {
    case TableViewTab::structure: return new TableStructureView(table.columns);
    case TableViewTab::indexes: return new TableIndexesView(table.indexes);
    case TableViewTab::foreignKeys: return new TableForeignKeysView(table);
    default: return new TableDDLView(table, type, std::move(engine));
    }
}
