/** An MCP server on the web that keeps a session for each client, for tests. */

import { randomUUID } from "node:crypto";
import { createServer } from "node:http";
import { json } from "node:stream/consumers";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { listen } from "../../system/testing/listen.ts";

/** `isUp`: as long as it says no, every connection is cut. */
export async function startSessionServer(isUp = () => true) {
  let sessions = new Map<string, StreamableHTTPServerTransport>();
  let tool = "ping";
  async function open(): Promise<StreamableHTTPServerTransport> {
    const server = new McpServer({ name: "web", version: "1" });
    server.registerTool(tool, {}, () => ({ content: [{ type: "text", text: "pong" }] }));
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: (id) => void sessions.set(id, transport),
    });
    await server.connect(transport as Parameters<typeof server.connect>[0]);
    return transport;
  }
  const server = createServer(async (request, response) => {
    if (!isUp()) return request.socket.destroy();
    const id = request.headers["mcp-session-id"];
    const known = typeof id === "string" ? sessions.get(id) : await open();
    if (known) {
      return known.handleRequest(
        request,
        response,
        request.method === "POST" ? await json(request) : undefined,
      );
    }
    response.writeHead(400, { "content-type": "application/json" });
    response.end(
      '{"jsonrpc":"2.0","error":{"code":-32000,"message":"Bad Request: Server not initialized"},"id":null}',
    );
  });
  const { url, close } = await listen(server);
  return {
    url: `${url}/mcp`,
    /** As when sessions run out. */
    forget() {
      sessions = new Map();
    },
    /** Starts it anew, with this tool in place of the old one. */
    restart(newTool: string) {
      tool = newTool;
      sessions = new Map();
      server.closeAllConnections();
    },
    stop: close,
  };
}
