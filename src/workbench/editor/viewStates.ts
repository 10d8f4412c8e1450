/** Where the user was in each file, for when its text comes anew: after a reload, or the next day. */
import type { editor } from "monaco-editor";
import { goToPlaces, type Places, placesIn } from "../../app/documents/keepPlaces.ts";
import type { FilePlace } from "../../app/documents/textDocument.ts";
import { isRecord } from "../../lib/isRecord.ts";
import { joinPath } from "../../lib/paths.ts";
import { createLocalStore } from "../../services/localStore.ts";

type Kept = readonly [address: string, state: editor.ICodeEditorViewState];

const isKept = (entry: unknown): entry is Kept =>
  Array.isArray(entry) && typeof entry[0] === "string" && isRecord(entry[1]);

const MAX_KEPT = 100;

/** The newest stand first. */
const states = createLocalStore<readonly Kept[]>({
  key: "tarnwick.editor.places",
  read: (stored) => (Array.isArray(stored) ? stored.filter(isKept) : []),
});

const addressOf = ({ root, path }: FilePlace) => joinPath(root, path);

/** While the window lives, the places in the text are known as well: others may write while it isn't shown. */
const places = new Map<string, Places>();
const MAX_TEXTS = 30;

const PAUSE_MS = 500;

/** Keeps it while the user moves on, too: a page may end without a word. Answers how to stop. */
export function followView(place: FilePlace, widget: editor.IStandaloneCodeEditor): () => void {
  let waiting: ReturnType<typeof setTimeout> | undefined;
  const keep = () => {
    clearTimeout(waiting);
    waiting = undefined;
    keepView(place, widget);
  };
  const keepSoon = () => {
    waiting ??= setTimeout(keep, PAUSE_MS);
  };
  const listeners = [widget.onDidChangeCursorPosition(keepSoon), widget.onDidScrollChange(keepSoon)];
  window.addEventListener("pagehide", keep);
  return () => {
    window.removeEventListener("pagehide", keep);
    for (const listener of listeners) listener.dispose();
    keep();
  };
}

function keepView(place: FilePlace, widget: editor.IStandaloneCodeEditor): void {
  const [address, state, model] = [addressOf(place), widget.saveViewState(), widget.getModel()];
  if (!state || !model) return;
  states.set((all) =>
    [[address, state] as const, ...all.filter(([other]) => other !== address)].slice(0, MAX_KEPT),
  );
  places.delete(address);
  places.set(address, placesIn(widget, model));
  for (const oldest of places.keys()) if (places.size > MAX_TEXTS) places.delete(oldest);
}

export function restoreView(place: FilePlace, widget: editor.IStandaloneCodeEditor): void {
  const address = addressOf(place);
  widget.restoreViewState(states.get().find(([other]) => other === address)?.[1] ?? null);
  const [known, model] = [places.get(address), widget.getModel()];
  if (known && model && known.text !== model.getValue()) goToPlaces(widget, model, known);
}
