// mcp-client.cjs SERVER MODE CALLS: drives SERVER with the official MCP client and prints, as JSON, the tools that it
// lists and the results of CALLS. MODE is the client's `versionNegotiation.mode`; both are JSON.
const packages = require("module").createRequire(`${process.env.NPM_PACKAGES}/`);
const { Client } = packages("@modelcontextprotocol/client");
const { StdioClientTransport } = packages("@modelcontextprotocol/client/stdio");

async function main(command, mode, calls) {
    const client = new Client({ name: "test", version: "1" }, { versionNegotiation: { mode: JSON.parse(mode) } });
    await client.connect(new StdioClientTransport({ command, env: process.env }));
    const { tools } = await client.listTools();
    const results = [];
    for (const call of JSON.parse(calls))
        results.push(await client.callTool(call));
    await client.close();
    console.log(JSON.stringify({ tools, results }));
}

main(...process.argv.slice(2));
