/** Choosers of the user's desktop where there are some; everything else is drawn in a window. */
import { existsSync } from "node:fs";
import path from "node:path";
import type { ChromiumWindow } from "./chromium/window.ts";
import { type Surface, withExtension } from "./drawn/surface.ts";
import { findSystemDialogs, type SystemDialogs } from "./system/dialogs.ts";
import type { Dialogs, HostWindow, SaveDialogOptions, WindowOptions } from "./types.ts";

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

  const ask: Dialogs["message"] = (owner, options) =>
    withSurface(owner, options.title, (surface) => surface.message(options));

  /** Desktops save a name as it was typed, and have asked about replacing that one only. */
  async function saveWith(system: SystemDialogs, owner: HostWindow | null, options: SaveDialogOptions) {
    const chosen = await system.save(options, await onDesktop(owner));
    if (chosen === null) return null;
    const file = withExtension(chosen, options.filter?.extensions);
    if (file === chosen || !existsSync(file)) return file;
    const message = `“${path.basename(file)}” exists already. Replace it?`;
    const answer = await ask(owner, { title: options.title, message, buttons: ["Replace", "Cancel"] });
    return answer === 0 ? file : null;
  }

  const onDesktop = async (owner: HostWindow | null) =>
    windows()
      .find(({ host }) => host === owner)
      ?.onDesktop();
  /** The system's choosers leave the window's keys alone, which would open another one. */
  let isChoosing = false;
  async function oneAtATime<T>(cancelled: T, choose: () => Promise<T>): Promise<T> {
    if (isChoosing) return cancelled;
    isChoosing = true;
    try {
      return await choose();
    } finally {
      isChoosing = false;
    }
  }

  const system = headless ? null : findSystemDialogs();
  return {
    open: (owner, options) =>
      system
        ? oneAtATime([], async () => system.open(options, await onDesktop(owner)))
        : withSurface(owner, options.title, (surface) => surface.open(options)),
    save: (owner, options) =>
      system
        ? oneAtATime(null, () => saveWith(system, owner, options))
        : withSurface(owner, options.title, (surface) => surface.save(options)),
    message: ask,
  };
}
