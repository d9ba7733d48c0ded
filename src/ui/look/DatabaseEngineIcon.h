#pragma once

#include "model/DatabaseType.h"
#include "ui/look/DesignTokens.h"

/// For `symbol` and SymbolView.
inline QString engineSymbolName(DatabaseType type) { return "DatabaseIcons/" + rawValue(type); }

constexpr DesignTokens::DynamicColor engineTint(DatabaseType type)
{
    using namespace DesignTokens::Color;
    return std::array { systemBlue, systemTeal, systemBlue, systemGreen }.at(size_t(type));
}
