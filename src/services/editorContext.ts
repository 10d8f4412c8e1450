/** What the code editor shows, for commands that work on it from elsewhere. */
export interface EditorContext {
  path: string;
  /** The code editor's id of the language. */
  language: string;
  /** "" without a selection. */
  selection: string;
  /** The whole text. */
  full: string;
  /** In place of the selection. */
  insert(text: string): void;
  /** What can be done in the text; nothing while it is hidden. */
  commands(): EditorCommand[];
}

export interface EditorCommand {
  id: string;
  label: string;
  run(): void;
}

type Provider = () => EditorContext | null;

let provider: Provider | null = null;

/** The editor that was used last answers. */
export function setEditorContextProvider(next: Provider | null): void {
  provider = next;
}

export function getEditorContext(): EditorContext | null {
  try {
    return provider?.() ?? null;
  } catch {
    return null;
  }
}
