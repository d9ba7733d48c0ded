#pragma once

#include <QString>

/// "SQLQueryLog" is "sql_query_log".
QString snakeCased(QString name);

/// "Blog_post_id" is "blogPostId".
QString camelCased(const QString &name);
