#include "snapshot/views/bring/RuleRows.h"

#include "snapshot/views/bring/BoxParts.h"
#include "snapshot/views/bring/model/LocalSnapshotViewModel.h"
#include "ui/Layouts.h"
#include "ui/controls/WrappingLabel.h"

#include <QBasicTimer>
#include <QComboBox>
#include <numeric>

using namespace DesignTokens;

namespace {

constexpr int pickerWidth = 180;
constexpr int spacing = 12;

QWidget *makeRuleRow(LocalSnapshotViewModel &model, const SensitiveColumnCandidate &candidate)
{
    auto *picker = new QComboBox;
    picker->setFixedWidth(pickerWidth);
    picker->setFocusPolicy(Qt::StrongFocus);
    picker->setAccessibleName("Privacy rule for " + candidate.id.description());
    const QList<SnapshotPrivacyRuleOption> options = model.privacy().availableOptions(candidate);
    for (const SnapshotPrivacyRuleOption option : options)
        picker->addItem(optionLabel(option));
    const auto showChoice = [&model, picker, options, column = candidate.id] {
        const QSignalBlocker quiet(picker);
        picker->setCurrentIndex(int(options.indexOf(model.privacy().option(column))));
    };
    showChoice();
    QObject::connect(&model, &LocalSnapshotViewModel::changed, picker, showChoice);
    QObject::connect(
        picker, &QComboBox::currentIndexChanged, &model,
        [&model, options, column = candidate.id](int index) { model.setPrivacyOption(column, options[index]); });

    auto *name = new ElidedLabel(candidate.id.description(), Font::monoSmall());
    name->setElideMode(Qt::ElideMiddle);
    auto *line = new QWidget;
    QHBoxLayout *row = flushRow(line);
    row->setSpacing(spacing);
    row->addWidget(makeTitleWithNote(name, new WrappingLabel(candidate.reason, Font::caption(), Color::secondaryLabel)),
                   1);
    row->addWidget(picker, 0, Qt::AlignTop);
    return line;
}

/// Hundreds of rows, made or laid out at once, would halt the window. So their room is reckoned without them, and
/// they fill it from the top, a few at a time.
class RuleRows final : public QWidget {
public:
    RuleRows(LocalSnapshotViewModel &model, const QList<SensitiveColumnCandidate> &candidates)
        : m_model(model),
          m_candidates(candidates)
    {
        addSomeRows();
    }

    bool hasHeightForWidth() const override { return true; }

    int heightForWidth(int width) const override
    {
        const QList<int> heights = rowHeights(width);
        return std::accumulate(heights.begin(), heights.end(), spacing * int(heights.size() - 1));
    }

protected:
    void showEvent(QShowEvent *) override { m_timer.start(0, this); }
    void hideEvent(QHideEvent *) override { m_timer.stop(); }
    void timerEvent(QTimerEvent *) override { addSomeRows(); }
    void resizeEvent(QResizeEvent *) override { placeRows(); }

private:
    QList<int> rowHeights(int width) const
    {
        const QRect textColumn(0, 0, width - spacing - pickerWidth, 0);
        const int nameHeight = QFontMetrics(Font::monoSmall()).height() + titleNoteSpacing;
        QHash<QString, int> heightByReason; // there are only a few reasons
        QList<int> heights;
        for (const SensitiveColumnCandidate &candidate : m_candidates) {
            int &height = heightByReason[candidate.reason];
            if (height == 0) {
                height = nameHeight
                    + QFontMetrics(Font::caption())
                          .boundingRect(textColumn, Qt::TextWordWrap, candidate.reason)
                          .height();
            }
            heights << height;
        }
        return heights;
    }

    void addSomeRows()
    {
        constexpr int rowsAtOnce = 12;
        const qsizetype first = m_rows.size();
        for (const SensitiveColumnCandidate &candidate : m_candidates.mid(first, rowsAtOnce)) {
            m_rows << makeRuleRow(m_model, candidate);
            m_rows.last()->setParent(this);
        }
        placeRows();
        for (QWidget *row : m_rows.mid(first))
            row->show();
        if (m_rows.size() == m_candidates.size())
            m_timer.stop();
    }

    void placeRows()
    {
        const QList<int> heights = rowHeights(width());
        for (int index = 0, top = 0; index < m_rows.size(); top += heights[index++] + spacing)
            m_rows[index]->setGeometry(0, top, width(), heights[index]);
    }

    LocalSnapshotViewModel &m_model;
    QList<SensitiveColumnCandidate> m_candidates;
    QWidgetList m_rows;
    QBasicTimer m_timer;
};

}

QWidget *makeRuleRows(LocalSnapshotViewModel &model, const QList<SensitiveColumnCandidate> &candidates)
{
    QWidget *section = makeSection();
    section->layout()->setSpacing(spacing);
    section->layout()->addWidget(new RuleRows(model, candidates));
    return section;
}
