#pragma once

#include "model/SchemaInfo.h"

namespace SchemaMapLayout {

struct Group {
    QString database;
    QList<TableInfo> collections;
};

/// Nothing is sorted: the databases stand in the order in which they first appear.
QList<Group> groups(const QList<TableInfo> &collections);

}
