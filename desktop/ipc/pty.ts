/** Terminals, each under an id that the UI chooses. */
import type { PtySpawnOptions } from "../../src/lib/bridgeTypes.ts";
import { emit, handle, listen } from "../bridge.ts";
import type { PagePort, Platform } from "../platform/types.ts";
import { startTerminal, type Terminal } from "../terminal/terminal.ts";

export interface Terminals {
  /** The commands that run in any of them. */
  running(): Promise<string[]>;
}

export function registerPtyIpc(platform: Platform, getPage: () => PagePort | null): Terminals {
  const { ipc } = platform;
  const terminals = new Map<string, Terminal>();
  /** The last one of each id until its process has ended, which may be long after it was told to. */
  const latest = new Map<string, Terminal>();

  handle(ipc, "pty:spawn", (_event, options) => {
    const request = (options ?? {}) as PtySpawnOptions;
    const id = String(request.id);
    // An id may be used again while its former process is still ending; that one is then heard no more.
    const isReplaced = () => latest.get(id) !== terminal;

    const terminal = startTerminal(request, platform.app.folder("home"), {
      async output(text) {
        const page = getPage();
        if (!page || isReplaced()) return;
        emit(page, "pty:data", id, text);
        await page.flushed();
      },
      ended() {
        if (isReplaced()) return;
        latest.delete(id);
        terminals.delete(id);
        emit(getPage(), "pty:exit", id);
      },
    });
    terminals.get(id)?.kill();
    terminals.set(id, terminal);
    latest.set(id, terminal);
  });

  listen(ipc, "pty:write", (_event, id, data) => {
    if (typeof data === "string") terminals.get(String(id))?.write(data);
  });

  listen(ipc, "pty:resize", (_event, id, cols, rows) => {
    terminals.get(String(id))?.resize(Number(cols), Number(rows));
  });

  handle(ipc, "pty:running", (_event, id) => terminals.get(String(id))?.running() ?? []);

  listen(ipc, "pty:kill", (_event, id) => {
    const terminal = terminals.get(String(id));
    terminals.delete(String(id));
    terminal?.kill();
  });

  listen(ipc, "pty:reset", () => {
    for (const terminal of terminals.values()) terminal.kill();
    terminals.clear();
  });

  return {
    running: async () => (await Promise.all([...terminals.values()].map((each) => each.running()))).flat(),
  };
}
