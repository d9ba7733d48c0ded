#include "platform/LibraryLoading.h"

#include "platform/Error.h"

#include <dlfcn.h>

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
