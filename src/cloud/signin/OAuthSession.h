#pragma once

#include "cloud/SupabaseProvider.h"

namespace OAuthSession {

/// One sign-in in the user's browser: the authorization-code flow with PKCE (RFC 7636). Throws what went wrong, or
/// UserCancelled after a stop.
QCoro::Task<OAuthTokens> authorize(SupabaseProvider provider, bool forcePromptLogin, std::stop_token stop);

}
