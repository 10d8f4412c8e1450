/** Nobody loses a running program or a typed text to a click: whatever closes a tool asks here first. */
import { mayStop } from "../app/notices/notices.ts";
import { focusNextFrame } from "../app/popup/dismiss.ts";
import { createState } from "../lib/createState.ts";
import { nameCommands } from "../lib/format/runningCommands.ts";
import { commandsInTerminal } from "../services/terminals.ts";

interface Tool {
  /** The commands that end with it. */
  running?(): Promise<string[]>;
  /** Asks the user where a typed text would be lost. */
  mayLeave?(): Promise<boolean>;
  focus?(): void;
}

const tools = new Map<string, Tool>();

/** Returns how to forget it. */
export function guardTool(name: string, tool: Tool): () => void {
  tools.set(name, tool);
  return () => {
    if (tools.get(name) === tool) tools.delete(name);
  };
}

/** What is typed next is meant for it, once it is on the screen: not for the button that led there. */
export const goOnInTool = (name: string): void => focusNextFrame(() => tools.get(name)?.focus?.());

/** At once, for one that is on the screen. Answers false where it has the keys already, or takes none now. */
export function turnToTool(name: string): boolean {
  const before = document.activeElement;
  tools.get(name)?.focus?.();
  return document.activeElement !== before;
}

const asking = new Set<string>();
/** The first press on its button decides, however many follow. */
export async function mayCloseTool(name: string): Promise<boolean> {
  if (asking.has(name)) return false;
  asking.add(name);
  return mayEnd(name).finally(() => asking.delete(name));
}

async function mayEnd(name: string): Promise<boolean> {
  const tool = tools.get(name);
  // After a reload its tab is there sooner than the terminal itself.
  const running = nameCommands(tool ? ((await tool.running?.()) ?? []) : await commandsInTerminal(name));
  const may =
    (await mayStop(running, "Closing the terminal", "Stop and Close")) &&
    ((await tool?.mayLeave?.()) ?? true);
  if (!may) goOnInTool(name);
  return may;
}

interface PageCommand {
  line: string;
}
const pageCommands = createState<{ running: readonly PageCommand[] }>({ running: [] });
export const getPageCommands = pageCommands.get;
export const onPageCommandsChange = pageCommands.subscribe;

/** For a command that ends with the page, while programs in shells go on. Returns how to forget it. */
export function guardPageCommand(line: string): () => void {
  const command = { line };
  pageCommands.set(({ running }) => ({ running: [...running, command] }));
  return () => pageCommands.set(({ running }) => ({ running: running.filter((other) => other !== command) }));
}
