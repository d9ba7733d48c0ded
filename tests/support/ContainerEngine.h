#pragma once

#include "support/Testing.h"

/// The run's private container engine; see servers/containers. From its first call here until its end a test has the
/// engine to itself, while other test programs wait. It finds no container or volume, and what it leaves is removed.
namespace ContainerEngine {

/// A test that needs it is skipped, aloud, where this is false.
bool canRun();

/// Starts it if need be, and points every `docker` that this program starts at it.
void use();

/// What the real client prints. Throws when it fails.
QString docker(const QStringList &arguments);

/// Plain PostgreSQL, of the version that is installed. It also goes by the names of the PostGIS and Supabase images.
QString image();

/// The names of all containers, then of all volumes.
QStringList contents();

}

#define SKIP_WITHOUT_CONTAINERS()                                                                                      \
    if (!ContainerEngine::canRun())                                                                                    \
        GTEST_SKIP() << "The container engine needs root.";                                                            \
    ContainerEngine::use()
