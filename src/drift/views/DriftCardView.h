#pragma once

#include "drift/check/DriftResult.h"
#include "drift/check/fix/FixExecutionState.h"
#include "ui/controls/Card.h"

/// The differences of one table: folded a line that sums them up, opened a sentence for each.
class DriftCardView final : public Card {
    Q_OBJECT
public:
    struct State {
        QList<DriftItem> items;
        DriftCommand command;
        FixExecutionState fixState;
    };

    DriftCardView(const QString &tableName, QWidget *parent);
    void setState(State state);

signals:
    void fixRequested();

protected:
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    class Header;
    class Details;

    void setExpanded(bool isExpanded);

    State m_state;
    Header *m_header;
    /// Made when the card first opens, so that hundreds of cards show at once.
    Details *m_details = nullptr;
};
