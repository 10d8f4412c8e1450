/** Terminals, each under an id that the UI chooses. */
import type { PtySpawnOptions } from "../../src/lib/bridgeTypes.ts";
import { emit, handle, listen } from "../bridge.ts";
import type { PagePort, Platform } from "../platform/types.ts";
import { createOutputHistory, type OutputHistory } from "../terminal/outputHistory.ts";
import { pieceEnd } from "../terminal/outputPacer.ts";
import { isFolder } from "../terminal/program.ts";
import { startTerminal, type Terminal } from "../terminal/terminal.ts";

export interface Terminals {
  /** The commands that run in any of them. */
  running(): Promise<string[]>;
}

interface ShownTerminal extends Terminal {
  tab: unknown;
  history: OutputHistory;
  /** The page that is there has asked for it. */
  isShown: boolean;
}

export function registerPtyIpc(platform: Platform, getPage: () => PagePort | null): Terminals {
  const { ipc } = platform;
  const terminals = new Map<string, ShownTerminal>();
  /** The last one of each id until its process has ended, which may be long after it was told to. */
  const latest = new Map<string, Terminal>();
  /** Programs may go on for a while after their terminal was closed. */
  const ending = new Set<Promise<void>>();
  function end(terminal: Terminal): void {
    const ended = terminal.kill().finally(() => ending.delete(ended));
    ending.add(ended);
  }

  handle(ipc, "pty:spawn", (_event, options) => {
    const request = (options ?? {}) as PtySpawnOptions;
    const id = String(request.id);
    const former = terminals.get(id);
    if (former && !former.isShown) return showAgain(id, former);
    // An id may be used again while its former process is still ending; that one is then heard no more.
    const isReplaced = () => latest.get(id) !== terminal;

    const history = createOutputHistory();
    const terminal: ShownTerminal = {
      ...startTerminal(request, platform.app.folder("home"), {
        async output(text) {
          if (isReplaced()) return;
          if (request.tab) history.add(text);
          const page = getPage();
          if (!page || !terminal.isShown) return;
          emit(page, "pty:data", id, text);
          await page.flushed();
        },
        ended() {
          if (isReplaced()) return;
          latest.delete(id);
          terminals.delete(id);
          emit(getPage(), "pty:exit", id);
        },
      }),
      tab: request.tab,
      history,
      isShown: true,
    };
    if (former) end(former);
    terminals.set(id, terminal);
    latest.set(id, terminal);
  });

  function showAgain(id: string, terminal: ShownTerminal): void {
    for (let rest = terminal.history.read(); rest; rest = rest.slice(pieceEnd(rest)))
      emit(getPage(), "pty:data", id, rest.slice(0, pieceEnd(rest)));
    terminal.isShown = true;
    // A full-screen program draws itself again for another size, and the page tells the right one next.
    const { cols, rows } = terminal.size();
    if (terminal.history.isCut()) terminal.resize(cols, rows - 1);
  }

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
    if (terminal) end(terminal);
  });

  handle(ipc, "pty:hasFolder", (_event, folder) => isFolder(String(folder)));

  handle(ipc, "pty:takeOver", () =>
    [...terminals].flatMap(([id, terminal]) => {
      terminal.isShown = false;
      if (terminal.tab) return [{ id, tab: terminal.tab, ...terminal.size() }];
      terminals.delete(id);
      end(terminal);
      return [];
    }),
  );

  // Their devices close with this process, but programs of later terminals hold copies of them and may live on.
  platform.app.on("before-quit", async () => {
    for (const terminal of terminals.values()) end(terminal);
    await Promise.all(ending);
  });

  return {
    running: async () => (await Promise.all([...terminals.values()].map((each) => each.running()))).flat(),
  };
}
