#pragma once

#include "ai/service/AIChartSpec.h"
#include "ai/service/AIRequest.h"
#include "model/DatabaseType.h"

/// A whole answer, and what was read from it.
struct AIResponse {
    /// As the model wrote it.
    QString text;
    /// Nothing for an explanation.
    std::optional<QString> generatedSQL;
    std::optional<AIChartSpec> chart;

    static AIResponse parse(const QString &text, AIRequest::RequestType requestType, DatabaseType databaseType);
};

/// Begins as statements do, comments aside, and does not end like a sentence.
bool looksLikeSQL(const QString &text, DatabaseType dialect);

/// Models slip into MySQL's INTERVAL 7 DAY: gives it PostgreSQL's quotes. Strings, quoted names and comments stay.
QString fixPostgreSQLIntervalSyntax(const QString &sql);
