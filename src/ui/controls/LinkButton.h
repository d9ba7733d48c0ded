#pragma once

class QPushButton;
class QString;
class QUrl;

/// A small flat button that opens a page in the browser; its tool tip says which.
QPushButton *makeLinkButton(const QString &title, const QUrl &page);
