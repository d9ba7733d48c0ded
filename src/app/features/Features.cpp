#include "app/features/Features.h"

/// Declares the function and calls it, so that a feature needs no header.
#define PLUG_IN(add)                                                                                                   \
    void add(Services &, MainWindowController &);                                                                      \
    add(services, window)

void addFeatures(Services &services, MainWindowController &window)
{
    PLUG_IN(addSettings); // before those that add a pane
    PLUG_IN(addPalette);
    PLUG_IN(addBridge);
    PLUG_IN(addCloudAccounts);
    PLUG_IN(addSQLTabs);
    PLUG_IN(addAssistant);
    PLUG_IN(addDrift);
    PLUG_IN(addTerminal);
    PLUG_IN(addSnapshotManager);
    PLUG_IN(addMongoTabs);
    PLUG_IN(addTableTabs);
    PLUG_IN(addSnapshots);
    PLUG_IN(addNotebooks);
}
