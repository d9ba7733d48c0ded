#pragma once

class QWidget;

/// The OAuth application that the user has registered with Supabase, and the addresses to register for it.
QWidget *makeSupabaseApplicationCard();
