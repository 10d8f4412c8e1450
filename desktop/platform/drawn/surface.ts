/** The shell's side of its own layer in a window. */
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { CDPSession } from "../chromium/browser.ts";
import type { PageKey } from "../chromium/pageScript.ts";
import type { Dialogs } from "../types.ts";
import { type ListOptions, listFolder } from "./listFolder.ts";
import type {
  ContextEdit,
  ContextPoint,
  DialogSpec,
  DrawnMenuItem,
  FilesSpec,
  FromSurface,
  MessageSpec,
  ToSurface,
} from "./protocol.ts";
import { surfaceScript } from "./surfaceScript.ts";

/** Name of the script world that the page shares nothing with. */
export const SURFACE_WORLD = "tarnwick-shell";
/**
 * The script in the window finds a function of this name among its globals and passes it JSON
 * text. `connect` ignores calls that come through another binding.
 */
export const SURFACE_BINDING = "tarnwickSurface";
const RECEIVER = "tarnwickReceive";

/**
 * Until the script in the window reports ready, nothing is delivered. The menu and the open
 * dialogs are kept here and sent again at every ready; a context menu or a key sent in that time
 * is lost.
 */
export interface Surface {
  /** `toOpenPage`: also to what the window shows already. */
  connect(session: CDPSession, options?: { toOpenPage: boolean }): Promise<void>;
  setMenu(items: DrawnMenuItem[]): void;
  /** For a right click in a frame, at its place in the window. */
  showContextMenu(point: ContextPoint, refocus: () => Promise<unknown>): void;
  /** For a key that the page in a frame left unused. */
  pressInFrame(key: PageKey): void;
  message(options: Parameters<Dialogs["message"]>[1]): Promise<number>;
  /** As `message`, with a field if there is a text for it. */
  question(
    options: Parameters<Dialogs["message"]>[1] & Pick<MessageSpec, "field" | "ofPage" | "isLastApart">,
    /** Whoever asks has gone. */
    signal?: AbortSignal,
  ): Promise<Answer>;
  /**
   * Resolves with absolute paths, or with an empty array if the user cancels.
   */
  open(options: Parameters<Dialogs["open"]>[1]): Promise<string[]>;
  save(options: Parameters<Dialogs["save"]>[1]): Promise<string | null>;
  /** Open dialogs are answered as cancelled. */
  dispose(): void;
}

interface Answer {
  /** -1: cancelled. */
  button: number;
  text: string;
}

/**
 * What a dialog needs to outlive its document: from this entry it can be drawn again under the
 * same id.
 */
interface OpenDialog {
  spec: DialogSpec;
  /**
   * `hidden` is left out because it isn't fixed for the dialog: the window sends its present state
   * along with each request for a folder.
   */
  listOptions: Omit<ListOptions, "hidden">;
  /**
   * The last folder that could be listed. Names that come from the window are resolved against it.
   */
  folder: string;
  /**
   * Whatever the answer leaves out counts as cancelled, so `finish({})` is a plain cancel.
   */
  finish: (answer: Partial<Answer> & { paths?: string[] }) => void;
}

/**
 * The first extension alone is looked at, and the case of the file's name doesn't matter. With
 * ["txt", "md"], "notes" becomes "notes.txt" and "Notes.TXT" stays as it is. Without an extension
 * in the list the name is returned unchanged.
 */
export function withExtension(file: string, [extension]: string[] = []): string {
  return extension && !file.toLowerCase().endsWith(`.${extension}`) ? `${file}.${extension}` : file;
}

/** Where the last chooser ended, the natural place to go on. */
let lastFolder = os.homedir();

export function createSurface(actions: {
  menuChosen(id: number): void;
  keyPressed(key: PageKey): void;
  focusChanged(focused: boolean): void;
  edit(command: ContextEdit): void;
}): Surface {
  const dialogs = new Map<number, OpenDialog>();
  let menu: DrawnMenuItem[] | null = null;
  let lastId = 0;
  // Bound to the script context that last reported ready. It is replaced at the next ready,
  // because a context ends with its document.
  let deliver: ((message: ToSurface) => void) | null = null;
  /** A frame gets its focus back from the menu, but what had it in there doesn't. */
  let refocusFrame: () => Promise<unknown> = async () => {};
  const tell = (message: ToSurface) => deliver?.(message);

  // Serves a new dialog and one that is repeated for a new document. A repeated chooser opens at
  // the folder it had reached, again without hidden files.
  function show(id: number, dialog: OpenDialog): void {
    tell({ type: "dialog", id, spec: dialog.spec });
    if (dialog.spec.kind === "files") void list(id, dialog, dialog.folder, false);
  }
  async function list(id: number, dialog: OpenDialog, folder: string, hidden: boolean): Promise<void> {
    const listing = await listFolder(folder, { ...dialog.listOptions, hidden });
    // After a failed listing the dialog keeps its folder, so names chosen next still resolve
    // against one that could be read.
    if (!listing.error) dialog.folder = listing.path;
    tell({ type: "folder", id, listing });
  }
  async function makeFolder(id: number, dialog: OpenDialog, name: string, hidden: boolean): Promise<void> {
    // A relative name lands in the dialog's folder: "b" in /home/a gives /home/a/b. An absolute
    // one stands for itself.
    const folder = path.resolve(dialog.folder, name);
    const error = await mkdir(folder).then(
      () => "",
      ({ code }: NodeJS.ErrnoException) =>
        code === "EEXIST" ? `“${name}” exists already.` : `The folder “${name}” can't be made here.`,
    );
    // The chooser moves into the new folder, since `list` also makes it the dialog's current one.
    if (!error) return list(id, dialog, folder, hidden);
    // The failure travels as a listing without entries that still names the old folder;
    // `dialog.folder` is untouched.
    tell({ type: "folder", id, listing: { path: dialog.folder, parent: null, entries: [], error } });
  }
  function ask(
    spec: DialogSpec,
    listOptions = { foldersOnly: false, extensions: [] as string[] },
    signal?: AbortSignal,
  ) {
    // The promise settles through `finish` alone: by an answer, by the signal or by `dispose`. It
    // isn't rejected when the user cancels.
    return new Promise<Answer & { paths: string[] }>((resolve) => {
      const id = ++lastId;
      const finish: OpenDialog["finish"] = (answer) => {
        // With the entry gone, a late message from the window for this id finds nothing in
        // `receive` and is dropped. A second `finish` changes nothing either, as a promise keeps
        // its first result.
        dialogs.delete(id);
        tell({ type: "close", id });
        // The defaults come first so that the answer's own fields replace them. A button press of
        // 1 gives button 1, text as typed and no paths.
        resolve({ button: -1, text: "", paths: [], ...answer });
      };
      const dialog = { spec, listOptions, folder: lastFolder, finish };
      dialogs.set(id, dialog);
      signal?.addEventListener("abort", () => finish({}));
      show(id, dialog);
    });
  }

  function chosen(id: number, dialog: OpenDialog, paths: string[], replace: boolean) {
    const spec = dialog.spec as FilesSpec;
    let result = paths.map((chosen) => path.resolve(dialog.folder, chosen));
    const [file] = result;
    if (spec.choose === "save" && file) {
      // The extension is added before the check for an existing file, so the check concerns the
      // name that the caller will get. Saving "report" with ["pdf"] in /tmp looks for
      // /tmp/report.pdf.
      const named = withExtension(file, dialog.listOptions.extensions);
      // The dialog stays open here and its promise pending. The window has to send its choice
      // again with `replace` set to get past this line.
      if (!replace && existsSync(named)) return tell({ type: "exists", id, name: path.basename(named) });
      result = [named];
    }
    // The folder is shared by the surfaces of all windows, so a chooser in another window starts
    // here too. A cancelled one leaves it alone.
    if (file) lastFolder = dialog.folder;
    dialog.finish({ paths: result });
  }

  function receive(message: FromSurface) {
    if (message.type === "ready") {
      // A new document, perhaps after a crash: it gets everything that the old one showed.
      if (menu) tell({ type: "menu", items: menu });
      // A map keeps the order of insertion, so dialogs that lay on top of each other are stacked
      // the same way again.
      for (const [id, dialog] of dialogs) show(id, dialog);
      return;
    }
    if (message.type === "key") return actions.keyPressed(message.key);
    if (message.type === "focus") return actions.focusChanged(message.focused);
    if (message.type === "menu") return actions.menuChosen(message.id);
    if (message.type === "edit") {
      const { command } = message;
      if (!message.inFrame) return actions.edit(command);
      // The focus has to be back in the frame before the command runs, as an edit acts on what has
      // the focus.
      void refocusFrame().then(() => actions.edit(command));
      return;
    }
    // Whoever follows the frames looks at these.
    if (message.type === "context" || message.type === "typed" || message.type === "words") return;
    // The messages left at this point all carry the id of a dialog, which may have ended while
    // they were on their way.
    const dialog = dialogs.get(message.id);
    if (!dialog) return;
    if (message.type === "makeFolder") void makeFolder(message.id, dialog, message.name, message.hidden);
    else if (message.type === "folder") void list(message.id, dialog, message.path, message.hidden);
    else if (message.type === "chosen") chosen(message.id, dialog, message.paths, message.replace);
    else dialog.finish({ button: message.button, text: message.text });
  }

  // Images with ["png", "jpg"] reads "Images (*.png, *.jpg)". No filter gives an empty text.
  const filterName = (filter: { name: string; extensions: string[] } | undefined) =>
    filter ? `${filter.name} (${filter.extensions.map((extension) => `*.${extension}`).join(", ")})` : "";

  // The caller's `kind` tells how grave the message is, while `kind` in a spec tells message from
  // chooser. So the first is reduced to `isError` before the second takes its name.
  const question: Surface["question"] = ({ detail = "", kind, ...options }, signal) =>
    ask({ ...options, kind: "message", detail, isError: kind === "error" }, undefined, signal);

  return {
    async connect(session, { toOpenPage } = { toOpenPage: false }) {
      // Listening begins before the script is installed: with `toOpenPage` it runs at once and may
      // report ready before the commands below are answered.
      session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
        if (name !== SURFACE_BINDING) return;
        const message = JSON.parse(payload) as FromSurface;
        if (message.type === "ready") {
          // This has to be set before `receive` handles the same message, which answers a ready by
          // sending the menu and the dialogs.
          deliver = (told) => {
            const call = {
              executionContextId,
              functionDeclaration: `function (message) { ${RECEIVER}(message); }`,
              arguments: [{ value: JSON.stringify(told) }],
            };
            // The context may have gone with its document in the meantime. The next ready brings
            // back the menu and the dialogs, so a failed call needs no handling.
            session.send("Runtime.callFunctionOn", call).catch(() => {});
          };
        }
        receive(message);
      });
      const source = surfaceScript({ binding: SURFACE_BINDING, receiver: RECEIVER });
      // The binding is requested ahead of the script, which does nothing at all in a document
      // where it doesn't find that function.
      await Promise.all([
        session.send("Runtime.addBinding", { name: SURFACE_BINDING, executionContextName: SURFACE_WORLD }),
        session.send("Page.addScriptToEvaluateOnNewDocument", {
          source,
          worldName: SURFACE_WORLD,
          runImmediately: toOpenPage,
        }),
      ]);
    },
    setMenu(items) {
      // Kept even if it can't be delivered yet; `receive` sends it at the next ready.
      menu = items;
      tell({ type: "menu", items });
    },
    showContextMenu(point, refocus) {
      // Held until the next right click in a frame, because the edit command chosen from the menu
      // comes back later as a message of its own.
      refocusFrame = refocus;
      tell({ type: "context", point });
    },
    pressInFrame: (key) => tell({ type: "frameKey", key }),
    question,
    message: async (options) => (await question(options)).button,
    async open({ title, kind, multiple = false, filter }) {
      const spec = {
        kind: "files",
        title,
        choose: kind,
        multiple,
        filter: filterName(filter),
        name: "",
      } as const;
      const listOptions = { foldersOnly: kind === "folder", extensions: filter?.extensions ?? [] };
      return (await ask(spec, listOptions)).paths;
    },
    async save({ title, defaultName, filter }) {
      const spec = {
        kind: "files",
        title,
        choose: "save",
        multiple: false,
        filter: filterName(filter),
        name: defaultName,
      } as const;
      const { paths } = await ask(spec, { foldersOnly: false, extensions: filter?.extensions ?? [] });
      // A cancelled dialog has no paths, which turns into null here.
      return paths[0] ?? null;
    },
    dispose() {
      // Cleared first, so that no close messages go to a window that is being given up. The
      // promises of the callers are still resolved below, from a copy of the list, as each
      // `finish` deletes its entry.
      deliver = null;
      for (const dialog of [...dialogs.values()]) dialog.finish({});
    },
  };
}
