#pragma once

#include "tabcontent/mongo/CollectionPage.h"
#include "ui/look/BNThemedView.h"

#include <optional>

class ElidedLabel;
class QComboBox;
class QToolButton;

/// The bar below a collection's documents: the paging, and the way to a query.
class MongoCollectionFooterView final : public BNThemedView {
    Q_OBJECT
public:
    struct State {
        CollectionPage page;
        bool isLoading = false;
        // Stand in place of the range.
        std::optional<QString> error = {};
        std::optional<QString> notice = {};
    };

    explicit MongoCollectionFooterView(QWidget *parent = nullptr);

    void setState(const State &state);

signals:
    void previousRequested();
    void nextRequested();
    void pageSizePicked(qint64 pageSize);
    void refreshRequested();
    void queryRequested();

private:
    QWidget *makeQueryButton();

    ElidedLabel *m_range;
    QToolButton *m_previous;
    QToolButton *m_next;
    QComboBox *m_pageSize;
    QToolButton *m_refresh;
};
