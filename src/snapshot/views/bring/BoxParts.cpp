#include "snapshot/views/bring/BoxParts.h"

#include "snapshot/views/SheetParts.h"
#include "snapshot/views/bring/model/LocalSnapshotViewModel.h"
#include "ui/look/BNThemedView.h"
#include "ui/Layouts.h"
#include "ui/feedback/Spinner.h"
#include "ui/forms/FormBindings.h"

#include <QGroupBox>

using namespace DesignTokens;

FormBindings *makeBindings(const LocalSnapshotViewModel &model, QWidget *view)
{
    auto *bindings = new FormBindings;
    bindings->setParent(view);
    QObject::connect(&model, &LocalSnapshotViewModel::changed, bindings, &FormBindings::refresh);
    return bindings;
}

QVBoxLayout *makeBoxColumn(QGroupBox *box)
{
    auto *column = new QVBoxLayout(box);
    column->setContentsMargins(14, 10, 14, 10);
    column->setSpacing(Metric::gap);
    return column;
}

QWidget *makeSection()
{
    auto *hairline = new BNThemedView(Color::separator);
    hairline->setFixedHeight(1);
    auto *section = new QWidget;
    stackFlush(section, { hairline });
    section->layout()->setSpacing(Metric::gap);
    return section;
}

QWidget *makeTitleWithNote(QWidget *title, QWidget *note)
{
    auto *texts = new QWidget;
    stackFlush(texts, { title, note });
    texts->layout()->setSpacing(titleNoteSpacing);
    return texts;
}

QWidget *makeSpinnerRow(QWidget *text)
{
    auto *line = new QWidget;
    QHBoxLayout *row = flushRow(line);
    row->setSpacing(Metric::gap);
    row->addWidget(new Spinner);
    row->addWidget(text, 1);
    return line;
}

SymbolNote *makeWarning(const QString &text)
{
    auto *note = new SymbolNote("exclamationmark.triangle", text, Color::systemOrange);
    note->label()->setWordWrap(true);
    return note;
}
