#include "cli/Console.h"

#include "platform/text/Redaction.h"

#include <QStringList>
#include <iostream>
#include <unistd.h>

static std::string printable(QString line)
{
    line.removeIf([](QChar c) { return c.category() == QChar::Other_Control || c.category() == QChar::Other_Format; });
    return line.toStdString();
}

void printLine(const QString &line) { std::cout << printable(line) << std::endl; }

void printFailure(const QString &text)
{
    for (const QString &line : maskURLCredentials(text).trimmed().split('\n'))
        std::cerr << printable(line) << std::endl;
}

bool canAsk() { return isatty(STDIN_FILENO); }

bool ask(const QString &question)
{
    std::cout << printable(question) << " [Y/n] " << std::flush;
    std::string answer;
    if (!std::getline(std::cin, answer))
        std::cout << std::endl;
    return std::cin.good()
        && QStringList { "", "y", "yes" }.contains(QString::fromStdString(answer).trimmed().toLower());
}
