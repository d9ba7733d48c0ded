#pragma once

#include "drift/check/django/PythonProject.h"

/// Whether a router that the settings name lets a table's app or model decide in which database it lies. One for read
/// replicas does not.
bool hasRouterByModel(PythonProject &python, const PythonModule &settings);
