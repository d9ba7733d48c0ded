#pragma once

#include <QPointer>
#include <QWidget>

/// Lies between a sheet and the rest of its window for as long as the sheet is open: dims the window, takes its clicks
/// and keeps the keyboard in the sheet. When it goes, the keyboard returns to where it was.
class SheetShade final : public QWidget {
    Q_OBJECT
public:
    SheetShade(QWidget *sheet, QWidget *window);
    ~SheetShade() override;

    QWidget *sheet() const { return m_sheet; }
    /// Gets the keyboard when this goes.
    QWidget *focusBehind() const { return m_focusBehind; }
    void setFocusBehind(QWidget *view) { m_focusBehind = view; }

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    void keepFocusInSheet(QWidget *focus);

    QWidget *m_sheet;
    QPointer<QWidget> m_focusBehind;
};

/// Null while the window has no open sheet.
QWidget *topmostSheetIn(const QWidget *window);

// Without a sheet over the view, these speak of the window's present focus.
/// Who gets the keyboard once the sheets over `view` have closed.
QWidget *focusBehindSheets(const QWidget *view);
void setFocusBehindSheets(QWidget *view);
