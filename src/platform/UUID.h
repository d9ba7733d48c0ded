#pragma once

#include <QUuid>

/// The form in which identifiers are stored: upper case, with hyphens, without braces.
inline QString uuidText(const QUuid &id) { return id.toString(QUuid::WithoutBraces).toUpper(); }
