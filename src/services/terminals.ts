/** Programs on pseudo-terminals of the shell, each under an id of this window. */
import type { FormerTerminal, PtySpawnOptions } from "../lib/bridgeTypes.ts";
import { getDesktopBridge, isDesktopApp } from "./desktopBridge.ts";
import { isVirtualRoot } from "./orchestrator/virtualFiles.ts";
import type { SshTarget } from "./ssh.ts";

export const isPtyAvailable = isDesktopApp;

export interface PtyEvents {
  onData(data: string): void;
  /** After the last data. */
  onExit(): void;
}

export interface PtySession {
  write(data: string): void;
  resize(cols: number, rows: number): void;
  /** The commands that it runs. */
  running(): Promise<string[]>;
  /** Ends the program, and the events. */
  kill(): void;
}

/** What a terminal of the window is shown again from. */
export interface TerminalTab {
  /** Folder in which its shell began. */
  cwd: string;
  ssh?: SshTarget | undefined;
}

const running = new Map<string, PtyEvents>();
/** Where they began, by their ids. */
const folders = new Map<string, string>();
let lastId = 0;
let listening = false;

/** One subscription for all terminals of the window. */
function listen(): void {
  if (listening) return;
  listening = true;
  const pty = getDesktopBridge()?.pty;
  pty?.onData((id, data) => running.get(id)?.onData(data));
  pty?.onExit((id) => {
    const events = running.get(id);
    running.delete(id);
    events?.onExit();
  });
}

let former: readonly FormerTerminal[] = [];

/**
 * Programs go on while the window is loaded anew. Asked by each new page before it shows any terminal, and by one whose
 * terminals all go and will come back.
 */
export async function takeOverTerminals(): Promise<{ id: string; tab: TerminalTab }[]> {
  former = (await getDesktopBridge()?.pty.takeOver()) ?? [];
  running.clear();
  return former.map(({ id, tab }) => ({ id, tab: tab as TerminalTab }));
}

/**
 * The tabs of a window that is there again: what still runs goes on, and the others get a new shell where they began.
 * That of a folder which is gone doesn't come back, nor does one on another computer, which nobody has asked for now.
 */
export async function joinTabs<T extends { id: number; cwd?: string }>(
  running: readonly T[],
  before: readonly T[],
): Promise<T[]> {
  const ended = before.filter(({ id }) => !running.some((tab) => tab.id === id));
  const canBegin = ({ cwd = "" }: T) =>
    cwd === "" || isVirtualRoot(cwd) || getDesktopBridge()?.pty.hasFolder(cwd);
  const isLeft = await Promise.all(ended.map(canBegin));
  return [...running, ...ended.filter((_, index) => isLeft[index])].toSorted((a, b) => a.id - b.id);
}

/** A terminal that goes on from the page before, as long as this page hasn't asked for it. */
export const formerTerminal = (id: string): FormerTerminal | undefined =>
  former.find((terminal) => terminal.id === id);

/** Ids of all terminals, also of those that this page hasn't shown yet. `folder`: only of those that began there. */
function idsOf(folder = ""): string[] {
  const all = [
    ...[...running.keys()].map((id) => ({ id, cwd: folders.get(id) ?? "" })),
    ...former.map(({ id, tab }) => ({ id, cwd: (tab as TerminalTab).cwd })),
  ];
  return all.flatMap(({ id, cwd }) => (`${cwd}/`.startsWith(folder && `${folder}/`) ? id : []));
}

/** The commands that run in any of them, or in those of a folder. */
export async function commandsInTerminals(folder?: string): Promise<string[]> {
  const pty = getDesktopBridge()?.pty;
  return (await Promise.all(idsOf(folder).map((id) => pty?.running(id) ?? []))).flat();
}

/** Of one that may not be on the screen yet. */
export const commandsInTerminal = async (id: string): Promise<string[]> =>
  (await getDesktopBridge()?.pty.running(id)) ?? [];

/** Ends the terminals in a folder that is to go. */
export function endTerminalsIn(folder: string): void {
  for (const id of idsOf(folder)) getDesktopBridge()?.pty.kill(id);
}

/** Signing out ends the terminals that no view has taken over from the page before; all others end with their view. */
export function endFormerTerminals(): void {
  for (const { id } of former) getDesktopBridge()?.pty.kill(id);
  former = [];
}

/** Rejects when the program can't be started. A `formerTerminal` goes on instead, after all that it has shown. */
export async function spawnPty(
  options: Omit<PtySpawnOptions, "id"> & { id?: string | undefined },
  events: PtyEvents,
): Promise<PtySession> {
  const pty = getDesktopBridge()?.pty;
  if (!pty) throw new Error("Terminals need the desktop application.");
  listen();
  const id = options.id ?? `pty-${++lastId}-${Date.now()}`;
  former = former.filter((terminal) => terminal.id !== id);
  running.set(id, events);
  folders.set(id, options.cwd ?? "");
  try {
    await pty.spawn({ ...options, id });
  } catch (error) {
    running.delete(id);
    throw error;
  }
  return {
    write: (data) => pty.write(id, data),
    resize: (cols, rows) => pty.resize(id, cols, rows),
    running: () => pty.running(id),
    kill() {
      if (running.get(id) !== events) return;
      running.delete(id);
      pty.kill(id);
    },
  };
}
