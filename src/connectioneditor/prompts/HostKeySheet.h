#pragma once

#include "connections/ssh/hostkeys/HostKeyVerifier.h"

/// The HostKeyPrompt of the windowed program: a sheet over whatever is in front.
QFuture<HostKeyAnswer> askAboutHostKey(const HostKeyQuestion &question, std::stop_token stop);
