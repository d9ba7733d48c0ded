#pragma once

#include "drift/check/DriftResult.h"

#include <QWidget>

/// What Prisma said. Its SQL is there to be read and copied, and is never run.
class PrismaDriftReportView final : public QWidget {
public:
    /// Of a result that has a report.
    explicit PrismaDriftReportView(const DriftResult &result);

    bool shows(const DriftResult &result) const { return result.prismaReport && result.checkedAt == m_checkedAt; }

private:
    Timestamp m_checkedAt;
};
