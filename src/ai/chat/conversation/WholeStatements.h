#pragma once

#include "ai/chat/conversation/AIQueryLanguage.h"

/// Why `code` is not offered to be inserted and run as it is: a sentence for the user. Empty for whole statements, as far
/// as their tokens tell; what stands in texts and comments does not count. `mayGoOn` when it is not known whether it has
/// ended where it seems to: half an UPDATE may lack its WHERE.
QString doubtAbout(const QString &code, AIQueryLanguage language, DatabaseType dialect, bool mayGoOn = false);
