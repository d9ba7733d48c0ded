#pragma once

class QAbstractScrollArea;

/// For a page with tables that scroll too: a movement of the wheel that began on the page stays with it, whatever slides
/// under the pointer.
void keepWheelOnPage(QAbstractScrollArea *page);
