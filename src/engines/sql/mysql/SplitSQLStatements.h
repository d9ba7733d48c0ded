#pragma once

#include <QList>
#include <QStringView>

/// Cuts a MySQL script at the semicolons outside quotes and comments. The statements are trimmed and keep their
/// comments; what holds nothing but comments is left out.
QList<QStringView> splitSQLStatements(QStringView script);
