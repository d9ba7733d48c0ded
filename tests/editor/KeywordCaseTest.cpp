#include "editor/text/KeywordCase.h"
#include "support/Testing.h"

TEST(KeywordCase, ChangesKeywordsAndNothingElse)
{
    using enum DatabaseType;
    const std::tuple<std::optional<DatabaseType>, QString, QString> cases[] = {
        { postgresql, "select selected from fromage where a is not null",
          "SELECT selected FROM fromage WHERE a IS NOT NULL" },
        { postgresql, "set 'not set', \"end\" -- in\n/* as */ end", "SET 'not set', \"end\" -- in\n/* as */ END" },
        { postgresql, "as $f$ select $f$, E'\\' in', '\\' in 'not", "AS $f$ select $f$, E'\\' in', '\\' IN 'not" },
        { mysql, "from shop.order, `set`, a$in, in$a, '\\' in' # on",
          "FROM shop.order, `set`, a$in, in$a, '\\' in' # on" },
        { sqlite, "select [order] from t", "SELECT [order] FROM t" },
        { std::nullopt, "select 'it\\'s not set', [in]", "SELECT 'it\\'s not set', [in]" },
    };
    for (const auto &[dialect, typed, formatted] : cases)
        EXPECT_EQ(withUpperCaseKeywords(typed, dialect), formatted);
}
