#pragma once

#include <QCoroTask>
#include <memory>
#include <stop_token>

class PostgreSQLEngine;

/// Schema `auth` of a local Supabase comes with its image. This adds the triggers and row policies that the source
/// project has put there, all or none. An object that both have with different definitions is refused.
QCoro::Task<> restoreSupabaseCustomizations(std::shared_ptr<PostgreSQLEngine> source,
                                            std::shared_ptr<PostgreSQLEngine> destination, std::stop_token stop);
