#pragma once

#include "sidebar/SidebarSection.h"

class CloudAccountStore;
class CloudActions;

/// "CLOUD ACCOUNTS" as the store has them now: each account over its projects, or a link to connect the first.
SidebarSection cloudSection(CloudAccountStore &store, CloudActions &actions);
