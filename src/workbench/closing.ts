/** Nobody loses a running program or a typed text to a click: whatever closes a tool asks here first. */
import { focusNextFrame } from "../app/popup/dismiss.ts";
import { createState } from "../lib/createState.ts";

interface Tool {
  /** Asks the user where something would be lost. */
  mayClose(): Promise<boolean>;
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

/** Before all of them go at once. */
export async function mayCloseTools(): Promise<boolean> {
  for (const tool of [...tools.values()]) if (!(await tool.mayClose())) return false;
  return true;
}

/** What is typed next is meant for it, once it is on the screen: not for the button that led there. */
export const goOnInTool = (name: string): void => focusNextFrame(() => tools.get(name)?.focus?.());

/** At once, for one that is on the screen. Answers false where it has the keys already, or takes none now. */
export function turnToTool(name: string): boolean {
  const before = document.activeElement;
  tools.get(name)?.focus?.();
  return document.activeElement !== before;
}

export async function mayCloseTool(name: string): Promise<boolean> {
  const may = (await tools.get(name)?.mayClose()) ?? true;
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
