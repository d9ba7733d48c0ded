#include "platform/LibraryLoading.h"

#include "platform/Error.h"

#include <QCoreApplication>
#include <clocale>
#include <dlfcn.h>

/// Qt has just taken over the user's locale. In that the libraries would word the errors that our code reads, and where
/// it has a decimal comma they would read 0.25 as 0.
static void keepLibrariesToEnglish()
{
    std::setlocale(LC_MESSAGES, "C");
    std::setlocale(LC_NUMERIC, "C");
}
Q_COREAPP_STARTUP_FUNCTION(keepLibrariesToEnglish)

void *loadLibraryFunction(const char *library, const char *function, std::atomic<void *> *pointer)
{
    // Global, as if it were linked: a library's plug-ins expect to find its functions.
    void *handle = dlopen(library, RTLD_LAZY | RTLD_GLOBAL);
    void *address = handle ? dlsym(handle, function) : nullptr;
    if (!address) {
        throw Error(QString("This needs the library %1, which is missing or damaged (%2).")
                        .arg(library, QString::fromLocal8Bit(dlerror())));
    }
    pointer->store(address);
    return address;
}
