/** Choosers of the user's desktop where there are some; everything else is drawn in a window. */
import type { ChromiumWindow } from "./chromium/window.ts";
import type { Surface } from "./drawn/surface.ts";
import { findSystemDialogs } from "./system/dialogs.ts";
import type { Dialogs, HostWindow, WindowOptions } from "./types.ts";

export interface DialogsOptions {
  headless: boolean;
  windows(): ChromiumWindow[];
  createWindow(options: WindowOptions): ChromiumWindow;
}

export function createDialogs({ headless, windows, createWindow }: DialogsOptions): Dialogs {
  /** Without an owner the dialog gets a window of its own for as long as it is open. */
  async function withSurface<T>(
    owner: HostWindow | null,
    title: string,
    ask: (surface: Surface) => Promise<T>,
  ): Promise<T> {
    const owning = windows().find(({ host }) => host === owner && !host.isDestroyed);
    if (owning) return ask(owning.surface);
    const window = createWindow({ title, width: 680, height: 560 });
    window.host.on("ready-to-show", () => window.host.show());
    const page = `<!doctype html><meta name="color-scheme" content="light dark"><title>${title.replaceAll("<", "&lt;")}</title>`;
    window.host.load(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`).catch(() => {});
    try {
      return await ask(window.surface);
    } finally {
      window.host.destroy();
    }
  }

  const system = headless ? null : findSystemDialogs();
  return {
    open: (owner, options) =>
      system?.open(options) ?? withSurface(owner, options.title, (surface) => surface.open(options)),
    save: (owner, options) =>
      system?.save(options) ?? withSurface(owner, options.title, (surface) => surface.save(options)),
    message: (owner, options) => withSurface(owner, options.title, (surface) => surface.message(options)),
  };
}
