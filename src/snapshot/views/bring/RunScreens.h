#pragma once

// What takes the place of the review once the user has started the copy.

class LocalSnapshotViewModel;
class QWidget;

QWidget *makeProgressScreen(const LocalSnapshotViewModel &model);
QWidget *makeCompletionScreen(LocalSnapshotViewModel &model);
