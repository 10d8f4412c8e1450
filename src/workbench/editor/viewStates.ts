/** Where the user was in each file, for when its text comes anew: after a reload, or the next day. */
import type { editor } from "monaco-editor";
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

export const viewStateOf = (place: FilePlace): editor.ICodeEditorViewState | null =>
  states.get().find(([address]) => address === addressOf(place))?.[1] ?? null;

export function keepViewState(place: FilePlace, state: editor.ICodeEditorViewState | null): void {
  if (!state) return;
  const address = addressOf(place);
  states.set((all) =>
    [[address, state] as const, ...all.filter(([other]) => other !== address)].slice(0, MAX_KEPT),
  );
}
