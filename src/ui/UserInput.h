#pragma once

/// From now on each key and click is the Cause of what it begins.
void noteUserInput();
