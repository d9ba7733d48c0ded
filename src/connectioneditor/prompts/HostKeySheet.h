#pragma once

#include "connections/ssh/HostKeyVerifier.h"

/// The HostKeyPrompt of the windowed program: a sheet over whatever is in front.
QFuture<HostKeyAnswer> askAboutHostKey(const HostKeyQuestion &question, std::stop_token stop);
