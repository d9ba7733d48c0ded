#pragma once

/// A real key ring on a session bus of this test program's own, which the programs that it starts share. Without one,
/// the program is on a desktop that has no Secret Service.
namespace KeyRing {

/// Starts one, empty and unlocked, unless one runs.
void use();
/// Ends it; its secrets go with it.
void stop();
/// Locks it with nobody there to unlock it; the next `use` starts a new one.
void lock();
/// It stays on the bus and answers nothing, until it is stopped.
void freeze();

}
