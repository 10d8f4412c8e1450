/** What the shell and its own layer in a window tell each other. */
import type { PageKey } from "../chromium/pageScript.ts";

export interface DrawnMenuItem {
  /** Told to the shell when chosen. */
  id: number;
  kind: "item" | "radio" | "separator" | "submenu";
  label: string;
  accelerator: string;
  enabled: boolean;
  checked: boolean;
  items: DrawnMenuItem[];
}

export type ContextEdit = "cut" | "copy" | "paste" | "selectAll";

/** A right click in a frame, or in the window's own page. */
export interface ContextPoint {
  x: number;
  y: number;
  /** In a field or another text that can be changed. */
  canEdit: boolean;
  hasSelection: boolean;
  /** Where it leads; "" beside links. */
  link: string;
}

export interface MessageSpec {
  kind: "message";
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  /** Where the answer is a text: what stands in its field. */
  field?: string;
  isError: boolean;
  /**
   * A web page asks, in the window's frame that bears this mark. It may keep its own user waiting, but takes the keys
   * from nobody who types elsewhere.
   */
  ofPage?: string;
  /** The last button stands away from the others, where nobody presses it by habit. */
  isLastApart?: boolean;
}

export interface FilesSpec {
  kind: "files";
  title: string;
  choose: "file" | "folder" | "save";
  multiple: boolean;
  /** Name of the filter, "" for every file. */
  filter: string;
  /** Proposed file name when saving. */
  name: string;
}

export type DialogSpec = MessageSpec | FilesSpec;

export interface FolderListing {
  path: string;
  parent: string | null;
  entries: { name: string; path: string; isFolder: boolean }[];
  /** Why the folder can't be shown. */
  error: string;
}

export type ToSurface =
  | { type: "menu"; items: DrawnMenuItem[] }
  | { type: "context"; point: ContextPoint }
  /** Pressed in a frame whose page had no use for it. */
  | { type: "frameKey"; key: PageKey }
  | { type: "dialog"; id: number; spec: DialogSpec }
  | { type: "folder"; id: number; listing: FolderListing }
  /** The file that was to be saved exists: the user has to say so again. */
  | { type: "exists"; id: number; name: string }
  | { type: "close"; id: number };

export type FromSurface =
  | { type: "ready" }
  | { type: "focus"; focused: boolean }
  | { type: "key"; key: PageKey }
  | { type: "menu"; id: number }
  | { type: "edit"; command: ContextEdit; inFrame: boolean }
  /** From a frame, whose place the shell finds. */
  | { type: "context"; point: ContextPoint }
  /** From a frame, with the first letter that its user types. */
  | { type: "typed" }
  /** From a frame whose page may send no requests: what it tells the user. */
  | { type: "words"; host: string; words: string }
  | { type: "folder"; id: number; path: string; hidden: boolean }
  /** Makes a folder in the one that is shown, and shows it. */
  | { type: "makeFolder"; id: number; name: string; hidden: boolean }
  | { type: "pressed"; id: number; button: number; text: string }
  | { type: "chosen"; id: number; paths: string[]; replace: boolean };
