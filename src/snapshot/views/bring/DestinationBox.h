#pragma once

#include <QGroupBox>

class FormBindings;
class LocalSnapshotViewModel;

/// Says where the copy goes and what stands in the way, and on request offers the other destinations.
class DestinationBox final : public QGroupBox {
public:
    explicit DestinationBox(LocalSnapshotViewModel &model);

private:
    QWidget *makeSummary();
    QWidget *makeOptions();
    QWidget *makeObstacleNote();
    QWidget *makeConnectionPicker();

    LocalSnapshotViewModel &m_model;
    FormBindings *m_bindings;
    bool m_showsOptions = false;
};
