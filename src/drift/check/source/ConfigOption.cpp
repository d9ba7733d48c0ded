#include "drift/check/source/ConfigOption.h"

SourceTokens configOption(SourceTokens file, QStringView key,
                          const std::function<bool(SourceTokens upToGroup)> &isForeign)
{
    QList<SourceTokens> levels { file };
    for (qsizetype next = 0; next < levels.size(); ++next) {
        const SourceTokens level = levels[next];
        for (size_t index = 0; index < level.size(); ++index) {
            const SourceToken &token = level[index];
            const bool isImport = startsWith(level.subspan(index + 1), { u"from" });
            if (token.children.empty() || isImport || (isForeign && isForeign(level.first(index + 1))))
                continue;
            levels.append(token.children);
            if (!token.isGroup('{'))
                continue;
            const SourceArguments object(token.children, u":");
            if (object.has(key))
                return object[key];
            for (const SourceTokens shorthand : object.positional) {
                if (sourceText(shorthand) == key)
                    return shorthand;
            }
        }
    }
    return {};
}
