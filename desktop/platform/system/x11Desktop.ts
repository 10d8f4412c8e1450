/** What an X11 desktop offers beyond the browser: shortcuts from anywhere, and how a window is treated. */
import { setTimeout as delay } from "node:timers/promises";
import x11, { type XDisplay } from "x11";
import type { Accelerator } from "../accelerator.ts";
import type { WindowOptions } from "../types.ts";

export interface X11Desktop {
  /** Answers false when another program has the keys. */
  grabKeys(keys: Accelerator, pressed: (pointer: { x: number; y: number }) => void): Promise<boolean>;
  releaseKeys(keys: Accelerator): Promise<void>;
  /** Gives a window the options that the browser knows nothing of. */
  applyOptions(title: string, options: WindowOptions): Promise<void>;
}

const ANY_TYPE = 0;
const WINDOW = 33;
/** Caps Lock and Num Lock must not matter, so each combination is taken with and without them. */
const CAPS_LOCK = 2;
const NUM_LOCK = 16;
const LOCKS = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK];
const REPEAT_MS = 20;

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
  const windowsIn = (data: Buffer) =>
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
  async function waitForWindow(title: string): Promise<number | null> {
    for (let attempt = 0; attempt < 40; attempt++) {
      const window = await findWindow(title);
      if (window !== null) return window;
      await delay(25);
    }
    return null;
  }
  async function findWindow(title: string): Promise<number | null> {
    for (const window of windowsIn(await property(root as number, "_NET_CLIENT_LIST"))) {
      const name = await property(window, "_NET_WM_NAME").catch(() => null);
      if (name?.toString().startsWith(title)) return window;
    }
    return null;
  }
  const change = async (window: number, name: string, type: number, data: number[]) => {
    const id = await atom(name);
    await ask((done) => client.ChangeProperty(0, window, id, type, 32, data, done));
  };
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
    async applyOptions(title, options) {
      const window = await waitForWindow(title);
      if (window === null) return;
      if (options.frame === false) {
        const HAS_DECORATIONS = 2;
        await change(window, "_MOTIF_WM_HINTS", await atom("_MOTIF_WM_HINTS"), [HAS_DECORATIONS, 0, 0, 0, 0]);
      }
      if (options.parent) {
        // The window that the user works in is the one that asked.
        const [active] = windowsIn(await property(root, "_NET_ACTIVE_WINDOW"));
        if (active) await change(window, "WM_TRANSIENT_FOR", WINDOW, [active]);
      }
      for (const state of windowStates(options)) {
        const [message, name] = await Promise.all([atom("_NET_WM_STATE"), atom(state)]);
        const ADD = 1;
        await ask((done) => client.SendClientMessage(root, window, message, 32, [ADD, name, 0, 1, 0], done));
      }
    },
  };
}

const windowStates = (options: WindowOptions): string[] => [
  ...(options.parent ? ["_NET_WM_STATE_MODAL"] : []),
  ...(options.alwaysOnTop ? ["_NET_WM_STATE_ABOVE"] : []),
  ...(options.skipTaskbar ? ["_NET_WM_STATE_SKIP_TASKBAR"] : []),
  ...(options.visibleOnAllDesktops ? ["_NET_WM_STATE_STICKY"] : []),
];

/** Whether the browser's own window is not all that was asked for. */
export const needsWindowManager = (options: WindowOptions): boolean =>
  options.frame === false || windowStates(options).length > 0;
