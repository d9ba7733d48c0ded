#pragma once

#include "ai/chat/conversation/AIQueryLanguage.h"

/// Whether `code` is surely all that an answer wants to be run, so that it can be inserted and run as it is: it reads as
/// whole statements, and nothing of them stands in `besides`, the rest of the answer. Half an UPDATE may lack its WHERE,
/// so whatever is in doubt is not.
bool areSurelyWhole(const QString &code, AIQueryLanguage language, DatabaseType dialect, const QString &besides = {});
