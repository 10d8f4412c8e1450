/** What an X11 desktop offers beyond the browser: shortcuts from anywhere, and how a window is treated. */
import { setTimeout as delay } from "node:timers/promises";
import x11, { type XDisplay } from "x11";
import type { Accelerator } from "../accelerator.ts";
import type { WindowOptions } from "../types.ts";

export interface X11Desktop {
  /** Answers false when another program has the keys. */
  grabKeys(keys: Accelerator, pressed: (pointer: { x: number; y: number }) => void): Promise<boolean>;
  releaseKeys(keys: Accelerator): Promise<void>;
  /** Of this process, by how its title begins; null when the window manager tells of none. */
  findWindow(title: string, pid: number): Promise<DesktopWindow | null>;
}

/** A window as the window manager treats it, beyond what the browser can ask for. */
export interface DesktopWindow {
  /** For programs that attach dialogs to it. */
  id: number;
  applyOptions(options: WindowOptions): Promise<void>;
  /** To the front, from or on whatever workspace. */
  activate(): Promise<void>;
  moveToCurrentWorkspace(): Promise<void>;
  isFullscreen(): Promise<boolean>;
  setFullscreen(on: boolean): Promise<void>;
  /** Keeps a dialog of another program in front of the window. */
  holdDialog(title: string, pid: number): Promise<void>;
}

const ANY_TYPE = 0;
const WINDOW = 33;
/** Caps Lock and Num Lock must not matter, so each combination is taken with and without them. */
const CAPS_LOCK = 2;
const NUM_LOCK = 16;
const LOCKS = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK];
const REPEAT_MS = 20;
/** The first window comes up while the whole browser starts. */
const PATIENCE_MS = 15_000;
/** The user asked for it, so the window manager does it at once. */
const FROM_PAGER = 2;
const EVERY_WORKSPACE = 0xffffffff;

const modifiersOf = ({ shift, control, alt, meta }: Accelerator) =>
  (shift ? 1 : 0) | (control ? 4 : 0) | (alt ? 8 : 0) | (meta ? 64 : 0);

/** Latin characters are their own key symbols; F1 and its like follow one another. */
function keySymbol(key: string): number | null {
  const functionKey = /^F(\d+)$/.exec(key);
  if (functionKey) return 0xffbd + Number(functionKey[1]);
  return key.length === 1 ? (key.toLowerCase().codePointAt(0) ?? null) : null;
}

function connect(): Promise<XDisplay> {
  return new Promise((resolve, reject) => {
    x11.createClient((error, display) => (error ? reject(error) : resolve(display)));
  });
}

/** null where there is no X11, or only one beside the real desktop, which sees no keys of other windows. */
export async function connectToX11(): Promise<X11Desktop | null> {
  if (process.platform !== "linux" || !process.env.DISPLAY) return null;
  if (process.env.WAYLAND_DISPLAY || process.env.XDG_SESSION_TYPE === "wayland") return null;
  const display = await connect().catch(() => null);
  const root = display?.screen[0]?.root;
  if (!display || root === undefined) return null;
  const { client } = display;
  // The connection ends with the desktop; the browser notices that too.
  client.on("error", () => {});
  client.stream.unref();

  const ask = <T>(request: (callback: (error: Error | null | undefined, result: T) => void) => void) =>
    new Promise<T>((resolve, reject) =>
      request((error, result) => {
        if (error) reject(error);
        else resolve(result);
      }),
    );
  const atom = (name: string) => ask<number>((done) => client.InternAtom(false, name, done));
  const property = async (window: number, name: string) => {
    const id = await atom(name);
    return (await ask<{ data: Buffer }>((done) => client.GetProperty(0, window, id, ANY_TYPE, 0, 4096, done)))
      .data;
  };
  const numbersIn = (data: Buffer) =>
    Array.from({ length: Math.floor(data.length / 4) }, (_, i) => data.readUInt32LE(i * 4));

  const grabbed = new Map<string, (pointer: { x: number; y: number }) => void>();
  // While the keys are down they belong to this connection, and a window that appears gets no focus. So the
  // release counts; a key that repeats is released and pressed again at once.
  let held: (() => void) | null = null;
  let released: NodeJS.Timeout | undefined;
  client.on("event", (event) => {
    clearTimeout(released);
    if (event.name === "KeyPress") {
      const modifiers = event.buttons & ~(CAPS_LOCK | NUM_LOCK) & 0xff;
      const pressed = grabbed.get(`${event.keycode}+${modifiers}`);
      held = pressed ? () => pressed({ x: event.rootx, y: event.rooty }) : null;
    } else if (event.name === "KeyRelease" && held) {
      released = setTimeout(held, REPEAT_MS);
    }
  });
  async function keycodeOf(key: string): Promise<number | null> {
    const symbol = keySymbol(key);
    const first = display?.min_keycode ?? 8;
    const count = (display?.max_keycode ?? 255) - first + 1;
    const mapping = await ask<number[][]>((done) => client.GetKeyboardMapping(first, count, done));
    const index = mapping.findIndex((symbols) => symbol !== null && symbols.includes(symbol));
    return index < 0 ? null : first + index;
  }
  async function releaseKeys(keys: Accelerator): Promise<void> {
    const keycode = await keycodeOf(keys.key);
    if (keycode === null) return;
    const modifiers = modifiersOf(keys);
    grabbed.delete(`${keycode}+${modifiers}`);
    await Promise.allSettled(
      LOCKS.map((lock) => ask((done) => client.UngrabKey(root as number, keycode, modifiers | lock, done))),
    );
  }

  /** The window manager learns of a new window and its title a little later than the browser. */
  async function waitForWindow(title: string, pid: number): Promise<number | null> {
    const manager = await property(root as number, "_NET_SUPPORTING_WM_CHECK").catch(() => null);
    if (!manager?.length) return null;
    for (const deadline = Date.now() + PATIENCE_MS; Date.now() < deadline; ) {
      const window = await findWindow(title, pid);
      if (window !== null) return window;
      await delay(25);
    }
    return null;
  }
  async function findWindow(title: string, pid: number): Promise<number | null> {
    for (const window of numbersIn(await property(root as number, "_NET_CLIENT_LIST"))) {
      const [name, owner] = await Promise.all(
        ["_NET_WM_NAME", "_NET_WM_PID"].map((asked) => property(window, asked).catch(() => Buffer.alloc(0))),
      );
      if (name?.toString().startsWith(title) && owner && numbersIn(owner)[0] === pid) return window;
    }
    return null;
  }
  const change = async (window: number, name: string, type: number, data: number[]) => {
    const id = await atom(name);
    await ask((done) => client.ChangeProperty(0, window, id, type, 32, data, done));
  };
  const tell = async (window: number, name: string, data: number[]) => {
    const message = await atom(name);
    await ask((done) => client.SendClientMessage(root, window, message, 32, data, done));
  };
  const setState = async (window: number, state: string, on: boolean) =>
    tell(window, "_NET_WM_STATE", [on ? 1 : 0, await atom(state), 0, FROM_PAGER, 0]);

  const desktopWindow = (window: number): DesktopWindow => ({
    id: window,
    async applyOptions(options) {
      if (options.frame === false) {
        const HAS_DECORATIONS = 2;
        await change(window, "_MOTIF_WM_HINTS", await atom("_MOTIF_WM_HINTS"), [HAS_DECORATIONS, 0, 0, 0, 0]);
      }
      if (options.parent) {
        // The window that the user works in is the one that asked.
        const [active] = numbersIn(await property(root, "_NET_ACTIVE_WINDOW"));
        if (active) await change(window, "WM_TRANSIENT_FOR", WINDOW, [active]);
      }
      for (const state of windowStates(options)) await setState(window, state, true);
    },
    async activate() {
      const [[own], [current]] = await Promise.all([
        property(window, "_NET_WM_DESKTOP").then(numbersIn),
        property(root, "_NET_CURRENT_DESKTOP").then(numbersIn),
      ]);
      // Not every window manager goes to the window by itself.
      if (own !== undefined && own !== EVERY_WORKSPACE && own !== current)
        await tell(root, "_NET_CURRENT_DESKTOP", [own, 0, 0, 0, 0]);
      await tell(window, "_NET_ACTIVE_WINDOW", [FROM_PAGER, 0, 0, 0, 0]);
    },
    async moveToCurrentWorkspace() {
      const [current] = numbersIn(await property(root, "_NET_CURRENT_DESKTOP"));
      if (current !== undefined) await tell(window, "_NET_WM_DESKTOP", [current, FROM_PAGER, 0, 0, 0]);
    },
    async isFullscreen() {
      const [states, fullscreen] = await Promise.all([
        property(window, "_NET_WM_STATE"),
        atom("_NET_WM_STATE_FULLSCREEN"),
      ]);
      return numbersIn(states).includes(fullscreen);
    },
    async holdDialog(title, pid) {
      const dialog = await waitForWindow(title, pid);
      if (dialog !== null) await change(dialog, "WM_TRANSIENT_FOR", WINDOW, [window]);
    },
    setFullscreen: (on) => setState(window, "_NET_WM_STATE_FULLSCREEN", on),
  });

  return {
    async grabKeys(keys, pressed) {
      const keycode = await keycodeOf(keys.key);
      if (keycode === null) return false;
      const modifiers = modifiersOf(keys);
      const grabs = await Promise.allSettled(
        LOCKS.map((lock) => ask((done) => client.GrabKey(root, 0, modifiers | lock, keycode, 1, 1, done))),
      );
      if (grabs.some(({ status }) => status === "rejected")) {
        await releaseKeys(keys);
        return false;
      }
      grabbed.set(`${keycode}+${modifiers}`, pressed);
      return true;
    },
    releaseKeys,
    async findWindow(title, pid) {
      const window = await waitForWindow(title, pid);
      return window === null ? null : desktopWindow(window);
    },
  };
}

const windowStates = (options: WindowOptions): string[] => [
  ...(options.parent ? ["_NET_WM_STATE_MODAL"] : []),
  ...(options.alwaysOnTop ? ["_NET_WM_STATE_ABOVE"] : []),
  ...(options.skipTaskbar ? ["_NET_WM_STATE_SKIP_TASKBAR"] : []),
];

/** Whether the browser's own window is not all that was asked for. */
export const needsWindowManager = (options: WindowOptions): boolean =>
  options.frame === false || windowStates(options).length > 0;
