/** The terminals below the code. */
import { createState } from "../../lib/createState.ts";
import { joinTabs, type takeOverTerminals } from "../../services/terminals.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";

export interface OpenTerminal {
  id: number;
  /** Folder in which its shell began. */
  cwd: string;
  /**
   * Turned on by markTerminalUsed, and from the start for terminals taken over after a reload. An
   * unused one is dropped when showFolderTerminal moves to another folder.
   */
  isUsed: boolean;
}
export interface Terminals {
  list: readonly OpenTerminal[];
  /** Id of the shown one. */
  active: number;
  /** The open folder when one was chosen last. */
  root: string;
}

const terminals = createState<Terminals>({ list: [], active: 0, root: "" });
/**
 * Highest id given out so far. restoreTerminals raises it, so that a new terminal can't take the
 * name of one that still runs.
 */
let lastId = 0;

export const getTerminals = terminals.get;
export const onTerminalsChange = terminals.subscribe;
export const showTerminal = (id: number): void => terminals.set({ active: id });

/** Under this name its program is found again after a reload. */
export const nameOfTerminal = (id: number): string => `editor-${id}`;

export async function restoreTerminals(
  former: Awaited<ReturnType<typeof takeOverTerminals>>,
  before: Terminals,
): Promise<void> {
  // A name must survive the way to a number and back: "editor-7" gives 7 and is kept, while
  // "editor-07" also gives 7 but is dropped, as nameOfTerminal(7) is "editor-7".
  const running = former.flatMap(({ id: name, tab: { cwd } }) => {
    const id = Number(name.slice("editor-".length));
    return name === nameOfTerminal(id) ? [{ id, cwd, isUsed: true }] : [];
  });
  const list = await joinTabs(running, before.list);
  // With lastId 0 and the ids 2 and 5 this becomes 5, so the next terminal gets 6. An empty list
  // leaves it as it was.
  lastId = Math.max(lastId, ...list.map(({ id }) => id));
  const shown = list.find(({ id }) => id === before.active) ?? list.at(-1);
  terminals.set({ list, active: shown?.id ?? 0, root: before.root });
}

export function addTerminal(cwd = getWorkspaceRoot()): void {
  lastId += 1;
  const added = { id: lastId, cwd, isUsed: false };
  terminals.set(({ list }) => ({ list: [...list, added], active: added.id, root: getWorkspaceRoot() }));
}

export function markTerminalUsed(id: number): void {
  if (terminals.get().list.some((terminal) => terminal.id === id && !terminal.isUsed))
    terminals.set(({ list }) => ({
      list: list.map((terminal) => (terminal.id === id ? { ...terminal, isUsed: true } : terminal)),
    }));
}

export function showFolderTerminal(root: string): void {
  const now = terminals.get();
  // Without a folder, as while the window starts, they stay.
  if (now.list.length > 0 && (!root || now.root === root)) return;
  // Going from /a to /b drops an untouched shell of /a but keeps one that was used, and keeps both
  // kinds that began in /b.
  const list = now.list.filter(({ cwd, isUsed }) => isUsed || cwd === root);
  const own = list.findLast(({ cwd }) => cwd === root);
  // Without a shell of this folder, `active` is left out here and addTerminal sets it just below.
  terminals.set({ list, root, ...(own && { active: own.id }) });
  if (!own) addTerminal(root);
}

export function closeTerminal(id: number): void {
  terminals.set(({ list, active }) => {
    const remaining = list.filter((terminal) => terminal.id !== id);
    // Closing the active 2 of 1, 2 and 3 shows 3. With none left, `active` is 0, which no terminal
    // has, as ids begin at 1.
    return { list: remaining, active: active === id ? (remaining.at(-1)?.id ?? 0) : active };
  });
}
