#pragma once

#include "ai/chat/conversation/AnswerExtent.h"
#include "model/DatabaseType.h"

#include <QString>

/// Local models write statements amid their prose without a fence, and Markdown would eat their asterisks. Gives them
/// one. Text that has fences of its own stays as it is, and the last fence of a growing text stays open.
QString withStatementsFenced(const QString &text, DatabaseType dialect, AnswerExtent extent);
