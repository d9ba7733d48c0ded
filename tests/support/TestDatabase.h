#pragma once

#include "model/connection/Connection.h"

/// A new, empty database on one of the run's private servers, for one test.
struct TestDatabase {
    Connection connection;
    QString password;
};
