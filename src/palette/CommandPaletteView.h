#pragma once

#include "palette/CommandPaletteController.h"
#include "platform/waiting/StillSo.h"

#include <QCoroTask>
#include <QWidget>

class CommandPaletteList;
class QButtonGroup;
class QLineEdit;

/// The content of the palette's panel: a search field, the categories, and what matches.
class CommandPaletteView final : public QWidget {
    Q_OBJECT
public:
    /// It takes keys before the items have come, so that what is typed ahead does not land in an editor.
    /// `isSameConnection` is asked about the choice.
    explicit CommandPaletteView(QCoro::Task<QList<CommandPaletteItem>> items, StillSo isSameConnection = alwaysSo);

    const CommandPaletteController &controller() const { return m_controller; }

signals:
    /// Also just before an item runs, so that its command finds the focus where it was.
    void dismissed();
    /// The choice was one of the connection before, and nothing was done.
    void outdated();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QWidget *makeChips();
    QCoro::Task<> receive(QCoro::Task<QList<CommandPaletteItem>> items);
    void choose();
    bool pressKey(const QKeyEvent &key);
    void stepCategory(int by);
    void showRanking();
    void run(int position);

    StillSo m_isSameConnection;
    CommandPaletteController m_controller;
    QLineEdit *m_search;
    QButtonGroup *m_chips;
    CommandPaletteList *m_list;
    QWidget *m_footer;
    bool m_isLoading = true;
    /// From Return on, if the items have not come by then: what is typed after it, which is for whatever the item opens.
    std::optional<QString> m_textAfterChoice;
};
