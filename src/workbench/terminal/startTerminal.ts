/** A terminal emulator in an element, with a program of the shell behind it. */
import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { WebglAddon } from "@xterm/addon-webgl";
import { Terminal } from "@xterm/xterm";
import "@xterm/xterm/css/xterm.css";
import { currentThemeBase, onThemeChange } from "../../app/theme/theme.ts";
import { decodeBase64 } from "../../lib/base64.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { wait } from "../../lib/wait.ts";
import { WEB_ADDRESS } from "../../lib/webAddress.ts";
import { copyToClipboard } from "../../services/clipboard.ts";
import { moduleForShortcut } from "../../services/modules/index.ts";
import { formerTerminal, type PtySession, spawnPty, type TerminalTab } from "../../services/terminals.ts";
import { terminalTheme } from "./terminalTheme.ts";

export interface TerminalProgram {
  /** Tells it from all others of the window. */
  id: string;
  tab: TerminalTab;
  /** Default: the user's login shell. */
  cmd?: string;
  args?: string[];
  cwd?: string;
  /** The computer to which it leads, if that isn't this one. */
  host?: string;
}

export interface RunningTerminal {
  focus(): void;
  /** Types text, as the user would. */
  type(text: string): void;
  /** The commands that it runs. */
  running(): Promise<string[]>;
  dispose(): void;
}

const SCROLLBACK_LINES = 10_000;
const RETRY_MS = 3000;
/** Who was cut off leaves a screen of their own behind, and the wish to hear of the mouse and of what is pasted. */
const LEAVE_PROGRAM = "\x1b[?1000;1002;1003;1006;1047;2004l\x1b[!p";
/** Programs pair colours that fit in one theme only, such as black on yellow. */
const LEAST_CONTRAST = 4.5;

export function startTerminal(
  container: HTMLElement,
  program: TerminalProgram,
  openLink: (url: string) => void,
): RunningTerminal {
  const followLink = (_event: MouseEvent, url: string) => openLink(url);
  const terminal = new Terminal({
    allowProposedApi: true,
    cursorBlink: true,
    fontSize: 13,
    fontFamily: 'ui-monospace, SFMono-Regular, "SF Mono", Menlo, Consolas, monospace',
    // For links under a text of their own. Others than to web addresses the library leaves out.
    linkHandler: { activate: followLink },
    minimumContrastRatio: LEAST_CONTRAST,
    scrollback: SCROLLBACK_LINES,
    theme: terminalTheme(currentThemeBase()),
  });
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = "11";
  terminal.loadAddon(new WebLinksAddon(followLink, { urlRegex: WEB_ADDRESS }));
  terminal.attachCustomKeyEventHandler(
    (event) => !isForWindow(event) && !copySelection(terminal, event) && !sendSlash(terminal, event),
  );
  terminal.open(container);
  if (terminal.textarea) terminal.textarea.ariaLabel = "Terminal input. Ctrl+` leaves it";
  drawWithGraphicsCard(terminal);
  // Who presses beside the letters wants to type, too.
  container.onmousedown = (event) => {
    if (event.target !== container) return;
    event.preventDefault();
    terminal.focus();
  };

  let session: PtySession | null = null;
  /** Typed before the program was there to read it. */
  let typedAhead = "";
  let isStarting = true;
  let disposed = false;
  const fitToContainer = () => {
    // A hidden one keeps its size: the program would break its lines for nothing.
    if (container.offsetParent) fit.fit();
  };
  const former = formerTerminal(program.id);
  // What it has shown before was written for that size.
  if (former) terminal.resize(former.cols, former.rows);
  else fitToContainer();
  const resizing = new ResizeObserver(fitToContainer);
  terminal.onResize(({ cols, rows }) => session?.resize(cols, rows));
  terminal.onData((text) => {
    if (!isStarting && session) session.write(text);
    else if (!isStarting) startAgain(text);
    // What a program has once asked the terminal was answered then.
    else if (!former || !text.startsWith("\x1b")) typedAhead += text;
  });
  terminal.parser.registerOscHandler(52, (request) => {
    // Neither from behind while the user copies elsewhere, nor once more with what a reload shows again.
    if (!isStarting && container.contains(document.activeElement)) copyForProgram(request);
    return true;
  });
  const stopTheme = onThemeChange((base) => {
    terminal.options.theme = terminalTheme(base);
  });

  const start = async () => {
    const { cols, rows } = terminal;
    const started = await spawnPty(
      { ...program, cols, rows },
      {
        onData: (data) => terminal.write(data),
        onExit() {
          session = null;
          terminal.options.cursorBlink = false;
          terminal.write(`${LEAVE_PROGRAM}\r\n\x1b[2m[process exited]\x1b[0m\r\n`);
          terminal.write("\x1b[2mEnter starts it again.\x1b[0m\r\n");
        },
      },
    );
    if (disposed) return started.kill();
    session = started;
    if (former) {
      await new Promise<void>((resolve) => terminal.write("", resolve));
      started.resize(cols, rows);
    }
    isStarting = false;
    if (typedAhead) started.write(typedAhead);
    resizing.observe(container);
  };
  /** Waits for the terminal's folder, which may lie on a drive that comes back. */
  const startOncePossible = async () => {
    for (let isTold = false; !disposed; await wait(RETRY_MS))
      try {
        return await start();
      } catch (error) {
        if (!isTold && !disposed)
          terminal.write(`\r\n\x1b[31mFailed to start session: ${messageOf(error)}\x1b[0m\r\n`);
        isTold = true;
      }
  };
  /** Starts the program again, also to come back to another computer whose line was cut. */
  function startAgain(text: string): void {
    if (text !== "\r") return;
    isStarting = true;
    typedAhead = "";
    terminal.options.cursorBlink = true;
    void startOncePossible();
  }
  void startOncePossible();

  return {
    focus: () => terminal.focus(),
    type: (text) => terminal.paste(text),
    running: async () => (await session?.running()) ?? [],
    dispose() {
      disposed = true;
      resizing.disconnect();
      stopTheme();
      session?.kill();
      terminal.dispose();
    },
  };
}

/** No program in a terminal waits for these. */
const isForWindow = (event: KeyboardEvent) => event.key === "F1" || moduleForShortcut(event) !== null;

/** Control+C belongs to the program; answers whether the key was the one that copies. */
function copySelection(terminal: Terminal, event: KeyboardEvent): boolean {
  if (!event.ctrlKey || !event.shiftKey || event.code !== "KeyC") return false;
  event.preventDefault();
  if (event.type === "keydown" && terminal.hasSelection()) void copyToClipboard(terminal.getSelection());
  return true;
}

/** Shells undo by the code of Control+_, which terminals also send for this key. */
function sendSlash(terminal: Terminal, event: KeyboardEvent): boolean {
  if (!event.ctrlKey || event.altKey || event.metaKey || event.key !== "/") return false;
  event.preventDefault();
  if (event.type === "keydown") terminal.input("\x1f");
  return true;
}

/** What is selected in tmux, or copied in an editor on another computer. No program gets to read the clipboard. */
function copyForProgram(request: string): void {
  const [, data = ""] = /^[^;]*;([\w+/=]+)$/.exec(request) ?? [];
  try {
    if (data) void copyToClipboard(new TextDecoder().decode(decodeBase64(data)));
  } catch {
    // It wasn't a text.
  }
}

/** Much faster for programs that write a lot; without a graphics card it would be slower than the page's own elements. */
function drawWithGraphicsCard(terminal: Terminal): void {
  const probe = document.createElement("canvas").getContext("webgl2", { failIfMajorPerformanceCaveat: true });
  const info = probe?.getExtension("WEBGL_debug_renderer_info");
  const card = info ? String(probe?.getParameter(info.UNMASKED_RENDERER_WEBGL)) : "";
  probe?.getExtension("WEBGL_lose_context")?.loseContext();
  if (!probe || /swiftshader|llvmpipe|software/i.test(card)) return;
  const webgl = new WebglAddon();
  webgl.onContextLoss(() => webgl.dispose());
  terminal.loadAddon(webgl);
}
