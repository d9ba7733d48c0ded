#include "mcp-server/MCPStdioServer.h"

int main() { MCPStdioServer(BRINDLE_VERSION).run(); }
