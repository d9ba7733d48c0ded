#pragma once

enum class EditorLanguage { sql, mongoShell };
