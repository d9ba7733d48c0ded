#pragma once

#include "snapshot/views/bring/model/LocalSnapshotViewModel.h"
#include "ui/overlays/Sheet.h"

class ErrorCallout;
class Label;

/// The sheet "Bring to Local". It closes by itself once the copy has been opened.
class LocalSnapshotView final : public Sheet {
    Q_OBJECT
public:
    /// `window` is no tab: opening the copy replaces the tabs.
    LocalSnapshotView(ConnectionManager &connections, const Connection &source, const SnapshotRoot &root,
                      QWidget *window);

    LocalSnapshotViewModel &model() { return m_model; }

    void open() override;
    /// While the model is busy this cancels its work, and the sheet stays.
    void reject() override;

protected:
    bool event(QEvent *event) override;
    bool focusNextPrevChild(bool next) override;

private:
    QWidget *makeReview();
    void addButtons();
    void showPlan();
    void refresh();
    void turnKeyboardToScreen();

    LocalSnapshotViewModel m_model;
    std::optional<LocalSnapshotViewModel::Stage> m_shownStage;
    bool m_hasJustCancelled = false;
    ErrorCallout *m_banner = nullptr;
    QWidget *m_review = nullptr;
    QWidget *m_planningRow = nullptr;
    QWidget *m_planBoxes = nullptr;
    QWidget *m_progress = nullptr;
    QWidget *m_completion = nullptr;
    QWidget *m_planningNote = nullptr;
    Label *m_reviewNote = nullptr;
    QPushButton *m_leave = nullptr;
    QPushButton *m_proceed = nullptr;
};
