#pragma once

#include <QList>

class LocalSnapshotViewModel;
class QWidget;
struct SensitiveColumnCandidate;

/// Below a hairline, for each column its name, why it looks private, and the choice of its rule.
QWidget *makeRuleRows(LocalSnapshotViewModel &model, const QList<SensitiveColumnCandidate> &candidates);
