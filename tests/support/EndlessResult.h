#pragma once

#include "model/result/QueryResult.h"

#include <thread>

/// Rows that take longer to work through than any test waits: decoding one takes 10 ms.
inline QueryResult endlessResult()
{
    const auto decode = [](std::string_view) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return DatabaseValue::text(QString(10'000, 's'));
    };
    const auto rows = ResultRows::create({ ColumnFormat { decode } });
    for (int row = 0; row < 100'000; ++row)
        rows->append(std::array<std::string_view, 1> { "x" });
    return { { { "slow", "text" } }, rows, rows->count() };
}
