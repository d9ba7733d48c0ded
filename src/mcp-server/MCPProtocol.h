#pragma once

#include "wire/MCPRecords.h"

/// What the lines of an MCP client mean. It keeps no state, and so serves both the revisions that begin with
/// `initialize` and the one in which each request names its version.
namespace MCPProtocol {

struct Nothing { };

/// To be written at once.
struct Answer {
    Json message;
};

/// To be answered by Brindle.
struct Call {
    Json id;
    MCPToolRequest request;
};

struct Cancellation {
    Json id;
};

using Meaning = std::variant<Nothing, Answer, Call, Cancellation>;

Meaning read(QByteArrayView line, const QString &programVersion);

/// The message that answers a Call.
Json toolResult(const Json &id, const QString &text, bool isError);

}
