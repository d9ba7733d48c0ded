#pragma once

#include "platform/Timestamp.h"

/// "42 ms", "1.50 s".
QString durationText(double seconds);

enum class RelativeStyle {
    abbreviated, ///< "5 min. ago", "1 day ago"
    named,       ///< "5 minutes ago", "yesterday"
};

/// In the largest unit that has passed whole, and in English like all other texts. Within a second it is "now".
QString relativeTimeText(Timestamp time, RelativeStyle style, Timestamp now = currentTimestamp());
