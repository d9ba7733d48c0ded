#include "engines/mongo/MongoCapabilities.h"

#include "platform/text/NumberText.h"

#include <QStringList>

std::optional<MongoServerVersion> MongoServerVersion::parse(const QString &text)
{
    QList<qint64> numbers;
    for (const QString &piece : text.split('-', Qt::SkipEmptyParts).value(0).split('.')) {
        if (const auto number = parseInteger(piece.toStdString()))
            numbers.append(*number);
    }
    if (numbers.isEmpty())
        return std::nullopt;
    return MongoServerVersion { numbers.value(0), numbers.value(1), numbers.value(2) };
}
