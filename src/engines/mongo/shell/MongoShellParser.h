#pragma once

#include "engines/mongo/shell/MongoRequest.h"
#include "engines/mongo/shell/ShellTextCursor.h"
#include "platform/Error.h"

/// Its message is ready to be shown: "Syntax error: Unexpected trailing input (line 1, col 16)".
class MongoShellParserError final : public Error {
public:
    enum class Kind { invalidSyntax, unsupportedMethod, invalidExtendedJSON };

    MongoShellParserError(Kind kind, QString detail, ShellTextSpan span);

    Kind kind() const { return m_kind; }
    /// What is wrong; for `unsupportedMethod` the method's name.
    const QString &detail() const { return m_detail; }
    /// In the trimmed statement; for a fault in a JSON argument or in a pipeline's brackets, in that argument.
    const ShellTextSpan &span() const { return m_span; }

private:
    Kind m_kind;
    QString m_detail;
    ShellTextSpan m_span;
};

/// An aggregation stage that older servers do not know.
struct MongoShellWarning {
    QString name;
    /// Such as "3.4"; MongoServerVersion::parse reads it.
    QString requiredVersion;

    bool operator==(const MongoShellWarning &) const = default;
};

namespace MongoShellParser {

/// Reads one statement such as `db.users.find({age: {$gt: 30}}).limit(10)`, with comments and a final ";" if there are
/// any. The methods that write are refused, and so are options that would not be carried out.
/// Throws MongoShellParserError.
MongoRequest parse(const QString &text);

/// How a statement about this collection begins: `db.users`, or `db.getCollection("fs.files")` where it must.
QString collectionExpression(const QString &name);

/// Whether a run that is cut short can leave changes behind. What is only explained does not run.
bool mayChangeData(const MongoRequest &request);

/// "drop", "delete" and their like, if the statement runs such a command; "$out", if its answer takes the place of a
/// collection.
std::optional<QString> destructiveCommand(const MongoRequest &request);

/// In the order of the stages, whatever the connected server's version.
QList<MongoShellWarning> aggregateStageWarnings(const MongoRequest &request);

}
