/** The terminals below the code. */
import { createState } from "../../lib/createState.ts";

export interface OpenTerminal {
  id: number;
  /** Default: the open folder. */
  cwd?: string | undefined;
}
interface Terminals {
  list: readonly OpenTerminal[];
  /** Id of the shown one. */
  active: number;
}

const terminals = createState<Terminals>({ list: [{ id: 1 }], active: 1 });
let lastId = 1;

export const getTerminals = terminals.get;
export const onTerminalsChange = terminals.subscribe;
export const showTerminal = (id: number): void => terminals.set({ active: id });

export function addTerminal(cwd?: string): void {
  lastId += 1;
  const added = { id: lastId, cwd };
  terminals.set(({ list }) => ({ list: [...list, added], active: added.id }));
}

export function closeTerminal(id: number): void {
  terminals.set(({ list, active }) => {
    const remaining = list.filter((terminal) => terminal.id !== id);
    return { list: remaining, active: active === id ? (remaining.at(-1)?.id ?? 0) : active };
  });
}
