#pragma once

#include <QPushButton>

/// A small flat button that stands in a column of texts and fields, and keeps to their edge.
class InlineButton : public QPushButton {
public:
    explicit InlineButton(const QString &title);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }
};

/// Its chevron says whether what belongs to it is unfolded.
class DisclosureButton final : public InlineButton {
public:
    explicit DisclosureButton(const QString &title);

    void setUnfolded(bool isUnfolded);
};

/// Shows and hides `section`, which is hidden at first.
QPushButton *makeDisclosureButton(const QString &title, QWidget *section, const QString &titleWhenUnfolded = {});
