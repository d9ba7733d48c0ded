#pragma once

#include <QWidget>

class QLabel;

/// Stands where there is nothing to show yet, and says what to do next.
class EmptyStateView final : public QWidget {
    Q_OBJECT
public:
    /// A button without a title is left out.
    EmptyStateView(const QString &symbolName, const QString &title, const QString &subtitle,
                   const QString &primaryTitle = {}, const QString &secondaryTitle = {}, QWidget *parent = nullptr);

    void setTexts(const QString &title, const QString &subtitle);
    /// For a command in the subtitle.
    void setSubtitleHTML(const QString &html);

signals:
    void primaryAction();
    void secondaryAction();

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    QWidget *m_symbol;
    QLabel *m_title;
    QLabel *m_subtitle;
};
