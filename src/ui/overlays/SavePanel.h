#pragma once

#include "ui/overlays/PathPanel.h"

#include <QCoroTask>

/// Unless the name ends in one of the extensions it gets the first: the end of "Sales v1.2" is none.
QString withExtension(const QString &name, const QStringList &extensions);

/// Asks where to write a file, and before one is replaced. It begins in the folder of the last file, else among
/// the downloads.
class SavePanel : public PathPanel {
    Q_OBJECT
public:
    SavePanel(QWidget *view, const QString &title);

    /// Only such files are listed, and every name gets this extension unless it ends in it.
    void setFileType(const QString &name, const QString &extension);
    /// Opens it. The path is empty when the user cancels.
    QFuture<QString> askForPath();

protected:
    void accept() override;

private:
    QCoro::Task<> chooseIfReplacing(QString name);
};
