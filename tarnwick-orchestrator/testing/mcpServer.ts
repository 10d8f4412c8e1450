/** A small MCP server on standard input and output, for tests. */
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import { z } from "zod";

/**
 * Registrations made before the connection at the end decide which capabilities the client is told
 * of.
 */
const server = new McpServer({ name: "test", version: "1" });

/**
 * Keeps a second greeting from registering the same name again, which the SDK answers with an
 * error. As the client is connected by then, the first greeting also makes the server announce a
 * changed tool list.
 */
let hasGreeted = false;
server.registerTool("greet", { title: "Greet somebody", inputSchema: { name: z.string() } }, ({ name }) => {
  if (!hasGreeted) server.registerTool("thank", {}, () => ({ content: [{ type: "text", text: "Thanks" }] }));
  hasGreeted = true;
  return { content: [{ type: "text", text: `${process.env.GREETING} ${name}` }] };
});
server.registerTool("book", { description: "Books a table" }, async () => {
  // Asks back over the same connection, so the tool call stays open until the client has answered.
  // A refusal brings no content and gives a text such as "decline undefined".
  const answer = await server.server.elicitInput({
    message: "For how many?",
    requestedSchema: { type: "object", properties: { seats: { type: "integer" } }, required: ["seats"] },
  });
  return { content: [{ type: "text", text: `${answer.action} ${answer.content?.seats}` }] };
});
server.registerTool("hidden", {}, () => ({ content: [] }));
server.registerPrompt("summary", { argsSchema: { topic: z.string() } }, ({ topic }) => ({
  messages: [{ role: "user", content: { type: "text", text: `Summarise ${topic}` } }],
}));
if (process.env.GUIDE) {
  server.registerResource("guide", "test://guide", {}, () => ({
    contents: [{ uri: "test://guide", text: process.env.GUIDE ?? "" }],
  }));
  server.registerResource("plan", "test://plan", {}, () => ({
    contents: [{ uri: "test://plan", mimeType: "image/png", blob: "iVBORw0KGgo=" }],
  }));
}
// As many do, it promises a list that it doesn't know.
else server.server.registerCapabilities({ resources: {} });
// Has to come last, since capabilities can't be registered any more once a transport is connected.
await server.connect(new StdioServerTransport());
