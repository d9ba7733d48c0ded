#pragma once

#include "drift/views/DriftViewState.h"
#include "ui/look/BNThemedView.h"

class DriftCardView;
class DriftHeroBanner;
class ElidedLabel;
class Label;
class PrismaDriftReportView;
class QBoxLayout;

/// The banner and a card for each table that differs, or in their place Prisma's report; and a footer.
class DriftContentView final : public BNThemedView {
    Q_OBJECT
public:
    DriftContentView();
    void setState(const DriftViewState &state);

signals:
    void fixAllRequested();
    void fixTableRequested(const QString &tableName);
    void refreshRequested();

private:
    QWidget *makeFooter();
    void showState(const DriftViewState &state);
    void showCheckTime();
    void showCards(const DriftViewState &state);

    QBoxLayout *m_pageColumn;
    QWidget *m_emptyPage;
    QWidget *m_standardPage;
    QBoxLayout *m_column;
    PrismaDriftReportView *m_prismaPage = nullptr;
    DriftHeroBanner *m_banner;
    QBoxLayout *m_bannerRow;
    QWidget *m_list;
    QWidget *m_cardColumn;
    QBoxLayout *m_cardLayout;
    /// Kept from one result to the next, and with them which are open.
    QHash<QString, DriftCardView *> m_cards;
    QWidget *m_footer;
    ElidedLabel *m_source;
    Label *m_checkTime;
    /// Nothing while a check runs.
    std::optional<Timestamp> m_checkedAt;
};
