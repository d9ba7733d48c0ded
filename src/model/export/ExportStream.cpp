#include "model/export/ExportStream.h"

#include "platform/Files.h"

void ExportStream::flush(qsizetype rowsWritten)
{
    if (m_request.stop.stop_requested())
        throw UserCancelled();
    if (m_device.write(m_text.data(), std::ssize(m_text)) != std::ssize(m_text))
        throw FileError("Could not write the export: " + m_device.errorString());
    m_text.clear();
    if (m_request.onProgress)
        m_request.onProgress(rowsWritten);
}
