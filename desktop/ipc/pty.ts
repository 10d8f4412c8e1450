/** Terminals, each under an id that the UI chooses. */
import type { PtySpawnOptions } from "../../src/lib/bridgeTypes.ts";
import { emit, handle, listen } from "../bridge.ts";
import type { PagePort, Platform } from "../platform/types.ts";
import { startTerminal, type Terminal } from "../terminal/terminal.ts";

/** A shell draws its prompt as soon as a command has ended, and this much later it is to be seen as idle. */
const SETTLE_MS = 300;

export function registerPtyIpc(
  platform: Platform,
  getPage: () => PagePort | null,
  /** Told how many terminals run a command. */
  onBusyChange: (count: number) => void = () => {},
): void {
  const { ipc } = platform;
  const terminals = new Map<string, Terminal>();
  let settling: NodeJS.Timeout | undefined;
  const countBusy = () => {
    if (settling) return;
    settling = setTimeout(() => {
      settling = undefined;
      onBusyChange([...terminals.values()].filter((terminal) => terminal.isBusy()).length);
    }, SETTLE_MS).unref();
  };

  handle(ipc, "pty:spawn", (_event, options) => {
    const request = (options ?? {}) as PtySpawnOptions;
    const id = String(request.id);
    // An id may be used again while its former process is still ending; that one is then heard no more.
    const isReplaced = () => terminals.has(id) && terminals.get(id) !== terminal;

    const terminal = startTerminal(request, platform.app.folder("home"), {
      async output(text) {
        countBusy();
        const page = getPage();
        if (!page || isReplaced()) return;
        emit(page, "pty:data", id, text);
        await page.flushed();
      },
      ended() {
        if (isReplaced()) return;
        terminals.delete(id);
        countBusy();
        emit(getPage(), "pty:exit", id);
      },
    });
    terminals.get(id)?.kill();
    terminals.set(id, terminal);
  });

  listen(ipc, "pty:write", (_event, id, data) => {
    if (typeof data === "string") terminals.get(String(id))?.write(data);
  });

  listen(ipc, "pty:resize", (_event, id, cols, rows) => {
    terminals.get(String(id))?.resize(Number(cols), Number(rows));
  });

  handle(ipc, "pty:isBusy", (_event, id) => terminals.get(String(id))?.isBusy() ?? false);

  listen(ipc, "pty:kill", (_event, id) => {
    const terminal = terminals.get(String(id));
    terminals.delete(String(id));
    terminal?.kill();
    countBusy();
  });

  listen(ipc, "pty:reset", () => {
    for (const terminal of terminals.values()) terminal.kill();
    terminals.clear();
    countBusy();
  });
}
