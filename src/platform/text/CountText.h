#pragma once

#include <QLocale>

/// "1,234", whatever the user's locale.
inline QString groupedDigits(qint64 count) { return QLocale(QLocale::English).toString(count); }

/// "1 line", "1,234 lines"
inline QString counted(qint64 count, const QString &noun)
{
    return groupedDigits(count) + ' ' + noun + (count == 1 ? "" : "s");
}
