#pragma once

#include "drift/check/source/SourceToken.h"

enum class SourceLanguage { python, ruby, php, typeScript };

/// A source file as tokens, which stay where they are when it is moved.
class SourceCode {
public:
    /// Throws ORMSchemaParserError, naming `path` and the line, when a bracket, string or comment is never closed or
    /// the nesting is absurdly deep.
    SourceCode(QString text, SourceLanguage language, QString path);
    /// Also throws what `readSourceText` throws.
    static SourceCode read(const QString &path, SourceLanguage language);

    SourceCode(SourceCode &&) = default;
    SourceCode &operator=(SourceCode &&) = default;

    const QString &path() const { return m_path; }
    SourceTokens tokens() const { return m_tokens; }

private:
    QString m_path;
    QString m_text;
    std::vector<SourceToken> m_tokens;
};
