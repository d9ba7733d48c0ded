#pragma once

#include <QVariantAnimation>
#include <QWidget>

/// A thin line along which a segment slides while work of unknown length runs. Hidden otherwise.
class ProgressBarView final : public QWidget {
    Q_OBJECT
public:
    explicit ProgressBarView(QWidget *parent = nullptr);

    void startAnimating();
    void stopAnimating();

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QVariantAnimation m_slide;
};
