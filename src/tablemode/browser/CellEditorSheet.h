#pragma once

#include "tablemode/CellEditInfo.h"
#include "ui/overlays/Sheet.h"

#include <functional>

class Label;
class QCheckBox;

/// Asks for one cell's new value. It changes nothing itself.
class CellEditorSheet final : public Sheet {
    Q_OBJECT
public:
    CellEditorSheet(CellEditInfo info, QWidget *parent);

signals:
    /// Also when nothing was changed, but not for a cell that is left alone.
    void saved(const DatabaseValue &value);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    struct Editor {
        QWidget *widget;
        std::function<DatabaseValue()> value;
    };

    void save();
    bool holdsInput() const;
    void followMeaning(const QString &text);
    QLayout *makeHeader() const;
    Editor makeEditor() const;
    Editor makeBooleanEditor() const;
    Editor makeEnumerationEditor() const;
    Editor makeTextEditor() const;

    CellEditInfo m_info;
    Editor m_editor;
    QCheckBox *m_nullBox;
    Label *m_refusal;
};
