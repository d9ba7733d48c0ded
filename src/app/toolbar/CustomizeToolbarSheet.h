#pragma once

#include "app/toolbar/ToolbarItems.h"
#include "ui/overlays/Sheet.h"

class QListWidget;

/// Lets the user tick and order the items of the toolbar, and saves them when it is accepted.
class CustomizeToolbarSheet final : public Sheet {
    Q_OBJECT
public:
    explicit CustomizeToolbarSheet(QWidget *window);

    void accept() override;

private:
    void showItems(const QList<ToolbarItem> &chosen);

    QListWidget *m_list;
};
