#pragma once

#include "model/engine/DatabaseEngine.h"
#include "ui/overlays/Sheet.h"

/// Shows the statements that a commit would run.
class SQLPreviewSheet final : public Sheet {
    Q_OBJECT
public:
    SQLPreviewSheet(const QList<TransactionStatement> &statements, QWidget *parent);
};
