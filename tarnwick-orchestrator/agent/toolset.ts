import type { ModeAccess } from "./modes.ts";
import { withinLimit } from "./moreTools.ts";
import { type Tool, toolName } from "./tool.ts";
import { askUserTool } from "./tools/askUser.ts";
import { editFileTool } from "./tools/editFile.ts";
import { listDirTool } from "./tools/listDir.ts";
import { memoryTool, readMemoryTool } from "./tools/memory.ts";
import { openBrowserTool } from "./tools/openBrowser.ts";
import { readChangesTool } from "./tools/readChanges.ts";
import { readFileTool } from "./tools/readFile.ts";
import { findFilesTool, grepTool } from "./tools/search.ts";
import { checkTerminalTool, shellTool } from "./tools/shell.ts";
import { subagentTool } from "./tools/subagent.ts";
import { todosTool } from "./tools/todos.ts";
import { viewImageTool } from "./tools/viewImage.ts";
import { webFetchTool, webSearchTool } from "./tools/web.ts";
import { writeFileTool } from "./tools/writeFile.ts";

const TOOLS: Tool[] = [
  readFileTool,
  listDirTool,
  findFilesTool,
  grepTool,
  readChangesTool,
  viewImageTool,
  webSearchTool,
  webFetchTool,
  editFileTool,
  writeFileTool,
  shellTool,
  checkTerminalTool,
  openBrowserTool,
  todosTool,
  askUserTool,
  subagentTool,
];

export interface ToolsetWishes {
  access: ModeAccess;
  /** The user wants no questions. */
  neverAsk: boolean;
  canDelegate: boolean;
  /** Names of tools that the user wants agents to do without. */
  without: readonly string[];
  /** Tools of MCP servers: who knows what they do, so agents that may only look get none. */
  mcpTools: readonly Tool[];
  /** Names of the tools in the agent's latest request. */
  told: ReadonlySet<string>;
}

export function toolset(wishes: ToolsetWishes): Tool[] {
  const { access, neverAsk, canDelegate, without, mcpTools, told } = wishes;
  const left = new Set([...(neverAsk ? [askUserTool] : []), ...(canDelegate ? [] : [subagentTool])]);
  const tools = TOOLS.filter((tool) => !left.has(tool) && !without.includes(toolName(tool)));
  return access === "look"
    ? [...tools.filter((tool) => tool.access === "read"), readMemoryTool]
    : [...tools, memoryTool, ...withinLimit(mcpTools, told)];
}
