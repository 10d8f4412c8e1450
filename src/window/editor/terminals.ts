/** The terminals below the code. */
import { createState } from "../../lib/createState.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";

export interface OpenTerminal {
  id: number;
  /** Folder in which its shell began. */
  cwd: string;
}
interface Terminals {
  list: readonly OpenTerminal[];
  /** Id of the shown one. */
  active: number;
  /** The open folder when one was chosen last. */
  root: string;
}

const terminals = createState<Terminals>({ list: [], active: 0, root: "" });
/**
 * Raised before use, so ids begin at 1 and an `active` of 0 can mean that no terminal is shown.
 */
let lastId = 0;

export const getTerminals = terminals.get;
export const onTerminalsChange = terminals.subscribe;
export const showTerminal = (id: number): void => terminals.set({ active: id });

export function addTerminal(cwd = getWorkspaceRoot()): void {
  lastId += 1;
  const added = { id: lastId, cwd };
  terminals.set(({ list }) => ({ list: [...list, added], active: added.id, root: getWorkspaceRoot() }));
}

/**
 * Brings up a terminal for the folder: the latest one begun there, else a new one. If the folder
 * is unchanged since the last choice, it returns early and leaves the user's selection alone.
 */
export function showFolderTerminal(root: string): void {
  const now = terminals.get();
  if (now.list.length > 0 && now.root === root) return;
  const own = now.list.findLast(({ cwd }) => cwd === root);
  if (own) terminals.set({ active: own.id, root });
  else addTerminal(root);
}

export function closeTerminal(id: number): void {
  // Closing the shown terminal moves to the last one left: of 1, 2 and 3 with 3 shown, closing 3
  // shows 2. Closing a hidden one leaves `active` as it is.
  terminals.set(({ list, active }) => {
    const remaining = list.filter((terminal) => terminal.id !== id);
    return { list: remaining, active: active === id ? (remaining.at(-1)?.id ?? 0) : active };
  });
}
