#pragma once

#include "snapshot/copy/privacy/SensitiveColumns.h"

class NameWords;

/// What a column looks like. Where the rule is `preserve`, the user has to decide.
struct SensitiveFinding {
    SensitiveDataCategory category;
    SnapshotSanitizationRule::Kind rule;
    const char *reason;
};

/// The less a column can hold, the more its name has to say.
enum class ColumnContent {
    /// Also as bytes.
    words,
    /// JSON and the like.
    nested,
    /// One number or moment: "token_count" and "password_changed_at" are harmless.
    single,
};

/// Nothing for a name that does not suggest private values.
const SensitiveFinding *findPrivateName(const NameWords &name, ColumnContent content);
/// "cancel_reason", "metadata"
bool isNameOfFreeText(const NameWords &name);
/// Whoever works with such a table chooses them: "files", "teams".
bool namesAreFreeText(const NameWords &tableName);
/// "name", "order_number": they tell of a person where other columns of the table do.
bool isNameBesidePerson(const NameWords &name);
