#pragma once

#include <QIcon>

/// The one that the desktop entry names too.
QIcon applicationIcon();
