/** Changes to a file that declares MCP servers. */
import { applyEdits, modify } from "jsonc-parser";
import { type McpServerDef, readMcpFile } from "./config.ts";

export type McpServers = Record<string, McpServerDef>;

const STYLE = { formattingOptions: { insertSpaces: true, tabSize: 2, eol: "\n" } };
const EMPTY = '{\n  "mcpServers": {}\n}\n';

/**
 * Only what differs is written anew: comments and other members stay where they are. Null when nothing does. A file
 * that can't be read is the user's to mend: writing it anew would lose their servers. `name` is said to the user.
 */
export async function changeMcpFile(
  name: string,
  stored: string | null,
  change: (servers: McpServers) => McpServers | Promise<McpServers>,
): Promise<string | null> {
  const text = stored?.trim() ? stored : EMPTY;
  const before = readMcpFile(text);
  if (!before) throw new Error(`${name} is not valid, so it was left as it is. Mend it, then try again.`);
  const after = await change(before);
  if (after === before) return null;
  return Object.keys({ ...before, ...after })
    .filter((server) => before[server] !== after[server])
    .reduce(
      (now, server) => applyEdits(now, modify(now, ["mcpServers", server], after[server], STYLE)),
      text,
    );
}
