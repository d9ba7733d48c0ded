#pragma once

#include <QPointer>
#include <QWidget>

class Sheet;

/// Lies between a sheet and the rest of its window for as long as the sheet is open: dims the window, takes its clicks
/// and keeps the keyboard in the sheet. When it goes, the keyboard returns to where it was.
class SheetShade final : public QWidget {
    Q_OBJECT
public:
    SheetShade(Sheet *sheet, QWidget *window);
    ~SheetShade() override;

    /// Gets the keyboard when this goes.
    QWidget *focusBehind() const { return m_focusBehind; }
    void setFocusBehind(QWidget *view) { m_focusBehind = view; }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    void keepFocusInSheet(QWidget *focus);

    Sheet *m_sheet;
    QPointer<QWidget> m_focusBehind;
    QPointer<QWidget> m_focusInSheet;
};
