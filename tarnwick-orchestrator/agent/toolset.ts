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
  /** All that the agent may use, in the words of whoever wrote its file; none for everything. */
  only: readonly string[];
  /** Tools of MCP servers: who knows what they do, so agents that may only look get none. */
  mcpTools: readonly Tool[];
}

/** What agents' files call these tools, when they were written for other programs. */
const USUAL_NAMES: Record<string, Tool[]> = {
  read: [readFileTool, viewImageTool],
  ls: [listDirTool],
  glob: [findFilesTool, listDirTool],
  grep: [grepTool],
  edit: [editFileTool],
  multiedit: [editFileTool],
  write: [writeFileTool],
  bash: [shellTool, checkTerminalTool],
  webfetch: [webFetchTool],
  websearch: [webSearchTool],
  todowrite: [todosTool],
};

/** A name that nothing here has allows nothing. */
function isNamed(tool: Tool, names: readonly string[]): boolean {
  const own = [toolName(tool), tool.shownName].filter((name) => name !== undefined);
  return names.some((written) => {
    const name = written.replace(/\(.*$/, "").trim();
    if (name === "*" || USUAL_NAMES[name.toLowerCase()]?.includes(tool)) return true;
    const plain = name.replace(/^mcp__/, "");
    return own.some((known) => known === plain || (plain !== name && known.startsWith(`${plain}__`)));
  });
}

export function toolset(wishes: ToolsetWishes): Tool[] {
  const { access, neverAsk, canDelegate, without, only, mcpTools } = wishes;
  const left = new Set([...(neverAsk ? [askUserTool] : []), ...(canDelegate ? [] : [subagentTool])]);
  const tools = TOOLS.filter((tool) => !left.has(tool) && !without.includes(toolName(tool)));
  const isMeant = (tool: Tool) => only.length === 0 || isNamed(tool, only);
  return access === "look"
    ? [...tools.filter((tool) => tool.access === "read"), readMemoryTool].filter(isMeant)
    : [...[...tools, memoryTool].filter(isMeant), ...withinLimit(mcpTools.filter(isMeant))];
}
