#include "cloud/CloudProject.h"

QString CloudProject::qualifiedName() const
{
    return orgName && !orgName->isEmpty() ? *orgName + " / " + displayName : displayName;
}

QString CloudProject::trouble() const
{
    if (status.isEmpty() || status == "ACTIVE_HEALTHY")
        return {};
    return status == "INACTIVE" ? "paused" : status.toLower().replace('_', ' ');
}

QString CloudProject::advice() const
{
    return trouble() == "paused"
        ? "The project is paused. Restore it on Supabase’s dashboard, then refresh the project list."
        : trouble().isEmpty()
        ? QString()
        : QString("Supabase says of this project: “%1”. Try again in a few minutes, or look at its dashboard.")
              .arg(trouble());
}

Connection CloudProject::makeConnection() const
{
    return { .name = qualifiedName(),
             .type = DatabaseType::postgresql,
             .host = host,
             .port = port,
             .user = user,
             .database = database,
             .sslMode = sslMode,
             .environment = ConnectionEnvironment::development,
             .color = ConnectionColor::blue };
}

QString CloudProject::connectionString() const
{
    return QString("postgresql://%1:****@%2:%3/%4?sslmode=%5")
        .arg(user, host, QString::number(port), database, rawValue(sslMode));
}
