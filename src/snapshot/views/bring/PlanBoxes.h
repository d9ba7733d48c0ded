#pragma once

// What the user reviews. The last two show one plan, and are made anew for the next.

class LocalSnapshotViewModel;
class QWidget;

QWidget *makeSourceRowBox(const LocalSnapshotViewModel &model);
QWidget *makeRelatedDataBox(const LocalSnapshotViewModel &model);
QWidget *makePrivacyBox(LocalSnapshotViewModel &model);
