/** Programs on pseudo-terminals of the shell, each under an id of this window. */
import type { PtySpawnOptions } from "../lib/bridgeTypes.ts";
import { getDesktopBridge, isDesktopApp } from "./desktopBridge.ts";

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
  /** Also ends the events. */
  kill(): void;
}

const running = new Map<string, PtyEvents>();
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

/** Told by each new page: the shell doesn't know which programs belonged to the one before it. */
export const endFormerTerminals = (): void => getDesktopBridge()?.pty.reset();

/** Rejects when the program can't be started. */
export async function spawnPty(options: Omit<PtySpawnOptions, "id">, events: PtyEvents): Promise<PtySession> {
  const pty = getDesktopBridge()?.pty;
  if (!pty) throw new Error("Terminals need the desktop application.");
  listen();
  const id = `pty-${++lastId}-${Date.now()}`;
  running.set(id, events);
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
      running.delete(id);
      pty.kill(id);
    },
  };
}
