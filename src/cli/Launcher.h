#pragma once

#include "wire/SocketCall.h"

#include <QProcessEnvironment>

/// A call to the running Brindle. When none answers, `program` is started apart from this process and its terminal,
/// and waited for. Throws Error.
SocketCall reachBrindle(const QString &program, const QProcessEnvironment &environment);
