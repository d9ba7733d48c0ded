#pragma once

#include "editor/EditorLanguage.h"

class CompletionNames;
struct Excerpt;

/// Whether what stands before the caret needs no completing: a keyword, a number, a name of the database or one that is
/// being made up, a single letter or a word that the text uses elsewhere, like an alias, or a sign.
bool endsInWholeWord(const Excerpt &excerpt, EditorLanguage language, const CompletionNames &names);
