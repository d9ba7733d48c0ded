#pragma once

#include <QUrl>

/// What a click may open for an address in a text that anybody may have written. Empty for any that could open a file
/// or start a program.
QUrl openableLink(const QString &address);
