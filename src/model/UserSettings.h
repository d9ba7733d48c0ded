#pragma once

#include "platform/Settings.h"

#include <chrono>

enum class StartupBehavior { restore, fresh, picker };
constexpr auto rawValues(StartupBehavior) { return std::array { "restore", "fresh", "picker" }; }

enum class AppTheme { light, dark, system };
constexpr auto rawValues(AppTheme) { return std::array { "light", "dark", "system" }; }

enum class NullDisplayStyle { italic, empty, bracketed };
constexpr auto rawValues(NullDisplayStyle) { return std::array { "italic", "empty", "bracketed" }; }

enum class BooleanDisplayStyle { text, yesNo, numeric };
constexpr auto rawValues(BooleanDisplayStyle) { return std::array { "text", "yesNo", "numeric" }; }

/// What the user can set: `settings().value(UserSettings::editorFontSize)`. The limits of agents are in MCPServerConfig.h.
namespace UserSettings {

inline constexpr SettingKey<StartupBehavior> startupBehavior { "startupBehavior", StartupBehavior::restore };
inline constexpr SettingKey<AppTheme> appTheme { "appTheme", AppTheme::dark };
inline constexpr SettingKey<bool> showConnectionColorDot { "showConnectionColorDot", true };
inline constexpr SettingKey<bool> autoRefreshDataTab { "autoRefreshDataTab", false };
inline constexpr SettingKey<bool> confirmDestructiveQueries { "confirmDestructiveQueries", true };
// These two have no default: read them with `storedValue`.
inline constexpr SettingKey<int> connectionTimeoutSeconds { .name = "connectionTimeoutSeconds", .largest = 86'400 };
inline constexpr SettingKey<int> queryRowLimit { "queryRowLimit" };

inline constexpr SettingKey<int> dataGridFontSize { .name = "dataGridFontSize", .defaultValue = 12, .largest = 72 };
inline constexpr SettingKey<bool> dataGridAlternatingRows { "dataGridAlternatingRows", true };
inline constexpr SettingKey<NullDisplayStyle> nullDisplayStyle { "nullDisplayStyle", NullDisplayStyle::italic };
inline constexpr SettingKey<BooleanDisplayStyle> booleanDisplayStyle { "booleanDisplayStyle",
                                                                       BooleanDisplayStyle::text };
inline constexpr SettingKey<bool> jsonInlinePreview { "jsonInlinePreview", true };

inline constexpr SettingKey<int> editorFontSize { .name = "editorFontSize", .defaultValue = 14, .largest = 72 };
inline constexpr SettingKey<int> editorTabSize { .name = "editorTabSize", .defaultValue = 4, .largest = 32 };
inline constexpr SettingKey<bool> editorInsertSpaces { "editorInsertSpaces", false };
inline constexpr SettingKey<bool> editorLineNumbers { "editorLineNumbers", false };
inline constexpr SettingKey<bool> editorSyntaxHighlight { "editorSyntaxHighlight", true };
inline constexpr SettingKey<bool> editorAutoUppercase { "editorAutoUppercase", false };
inline constexpr SettingKey<bool> editorWordWrap { "editorWordWrap", true };

inline const SettingKey<QString> aiSelectedProvider { "aiSelectedProvider", "Claude CLI" };
inline const SettingKey<QString> aiClaudeCLIModel { "aiClaudeCLIModel" };
inline const SettingKey<QString> aiCodexCLIModel { "aiCodexCLIModel" };
inline const SettingKey<QString> aiOpenAIModel { "aiOpenAIModel" };
inline const SettingKey<QString> aiAnthropicModel { "aiAnthropicModel" };
inline const SettingKey<QString> aiCustomModel { "aiCustomModel" };
inline const SettingKey<QString> aiClaudeCLIPath { "aiClaudeCLIPath" };
inline const SettingKey<QString> aiCodexCLIPath { "aiCodexCLIPath" };
inline const SettingKey<QString> aiOllamaEndpoint { "aiOllamaEndpoint", "http://localhost:11434" };
inline const SettingKey<QString> aiOllamaModel { "aiOllamaModel", "llama3" };
inline const SettingKey<QString> aiCustomEndpoint { "aiCustomEndpoint" };

inline const SettingKey<QString> supabaseClientID { "supabaseClientID" };
inline const SettingKey<QString> supabaseAPIAddress { "supabaseAPIAddress", "https://api.supabase.com" };

}

/// The limit for a new connection, once the user has set one. Ask at each connect.
inline std::optional<std::chrono::seconds> userConnectionTimeout()
{
    const auto seconds = settings().storedValue(UserSettings::connectionTimeoutSeconds);
    return seconds ? std::optional(std::chrono::seconds(*seconds)) : std::nullopt;
}
