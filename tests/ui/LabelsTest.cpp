#include "ui/Labels.h"

#include "support/Testing.h"
#include "support/Widgets.h"
#include "ui/look/Look.h"
#include "ui/controls/WrappingLabel.h"

#include <QBoxLayout>

using namespace DesignTokens;

static bool isDrawnIn(QWidget *label, DynamicColor color)
{
    const QImage image = label->grab().toImage();
    for (int x = 0; x < image.width(); ++x) {
        if (image.pixel(x, image.height() / 2) == QColor(color).rgb())
            return true;
    }
    return false;
}

TEST(Labels, FollowTheAppearanceAlsoWhileHiddenOrWithoutAWindow)
{
    const QFont large = Font::system(60, QFont::Bold);
    QWidget window;
    auto *row = new QHBoxLayout(&window);
    const QList<Label *> labels { new Label("HH", large, Color::error), new ElidedLabel("HH", large, Color::error),
                                  new Label("HH", large, Color::error), new Label("HH", large, Color::error) };
    for (Label *label : labels.first(3))
        row->addWidget(label);
    labels[2]->hide();
    showAndActivate(&window, 600, 100);

    for (const auto appearance : { Look::Appearance::Dark, Look::Appearance::Light }) {
        Look::apply(appearance);
        for (Label *label : labels)
            EXPECT_TRUE(eventually([label] { return isDrawnIn(label, Color::error); })) << labels.indexOf(label);
    }
    row->addWidget(labels[3]);
    for (Label *label : labels) {
        label->setColor(Color::success);
        EXPECT_TRUE(isDrawnIn(label, Color::success));
        label->setEnabled(false);
        EXPECT_TRUE(isDrawnIn(label, Color::quaternaryLabel));
    }
}

TEST(Labels, AWrappingOneIsAsHighAsItsLinesUnderAnySizePolicy)
{
    QWidget window;
    auto *column = new QVBoxLayout(&window);
    auto *label = new WrappingLabel("Words that take more than a single line at this width, but not many more");
    label->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    column->addWidget(label);
    column->addStretch();
    showAndActivate(&window, 300, 600);
    EXPECT_EQ(label->height(), label->heightForWidth(label->width()));
}
