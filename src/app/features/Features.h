#pragma once

#include "app/Services.h"
#include "app/window/MainWindowController.h"

/// Lets every capability fill its slots. The window is not shown yet, and no tab is restored.
///
/// A capability is one file of this folder with one function, which Features.cpp names:
///
///     void addNotebooks(Services &services, MainWindowController &window)
void addFeatures(Services &services, MainWindowController &window);
