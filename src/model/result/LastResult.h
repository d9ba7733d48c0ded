#pragma once

#include "model/result/QueryResult.h"
#include "platform/text/CountText.h"

/// Of a script that is answered with its last result: says how many there were. `count` is that of all with columns.
inline void noteHiddenResults(QueryResult &last, qsizetype count)
{
    const bool isOneOfThem = !last.columns.isEmpty();
    if (count <= (isOneOfThem ? 1 : 0))
        return;
    last.warnings.add(isOneOfThem ? QString("These rows are the last of %1 results").arg(count)
                                  : counted(count, "result") + " not shown");
}
