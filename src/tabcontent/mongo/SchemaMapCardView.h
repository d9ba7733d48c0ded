#pragma once

#include "model/SchemaInfo.h"
#include "ui/look/DesignTokens.h"

#include <QStaticText>
#include <QWidget>

/// One collection with its first fields. It draws its lines itself: a label for each would be thousands on a large map.
class SchemaMapCardView final : public QWidget {
    Q_OBJECT
public:
    explicit SchemaMapCardView(const TableInfo &table, QWidget *parent = nullptr);

signals:
    void doubleClicked();
    void menuRequested(const QPoint &globalPosition);

protected:
    void paintEvent(QPaintEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    struct Line {
        QString text;
        QFont font;
        DesignTokens::DynamicColor color;
        /// Made when the card is first drawn; most cards of a large map never are.
        std::optional<QStaticText> shaped;
    };

    static QList<Line> linesOf(const TableInfo &table);

    QList<Line> m_lines;
};
