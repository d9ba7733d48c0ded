#pragma once

#include <QFileDialog>

/// Asks for one file, and is deleted when it closes. What is typed is its name, where QFileDialog takes quotation marks
/// for the bounds of several and can neither open nor make a file that has them in its name.
class PathPanel : public QFileDialog {
    Q_OBJECT
public:
    PathPanel(QWidget *view, const QString &title, const QString &folder, const QString &filter = {});

protected:
    void accept() override;

    QString path() const;
    void choose();
};
