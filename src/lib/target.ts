/** Names one thing that can be opened, wherever it is mentioned: in a notice, a source, a message, an address. */

/** What can be opened, by the module that shows it. */
export const TARGET_KINDS = {
  build: ["session", "workspace-file", "cloud-run"],
  run: ["member", "task", "workflow", "workflow-run"],
  design: ["board", "flow"],
  spaces: ["channel", "message", "event", "folder", "file", "document"],
  manage: [
    "issue",
    "article",
    "deal",
    "spend-request",
    "leave",
    "checklist",
    "process-run",
    "incident",
    "dashboard",
    "data-object",
    "data-source",
  ],
  varo: ["course"],
  core: ["repository", "pull"],
  automations: ["automation"],
} as const;

type Kinds = typeof TARGET_KINDS;
export type Target = { [M in keyof Kinds]: { module: M; kind: Kinds[M][number]; id: string } }[keyof Kinds];

/** What a thing lies in, as the control plane tells it, where a page needs that to show it. */
export interface TargetPlace {
  within?: string;
  /** Of a message: the id of the one that began its thread. */
  thread?: string;
  /** Of a meeting: when it begins, ISO 8601. */
  at?: string;
}

/** Things of this computer, which the control plane doesn't know. */
export const LOCAL_KINDS = ["session", "workspace-file"] as const satisfies Target["kind"][];
export type LocalKind = (typeof LOCAL_KINDS)[number];
export const isLocalKind = (kind: Target["kind"]): kind is LocalKind =>
  (LOCAL_KINDS as readonly string[]).includes(kind);

const PREFIX = "tarnwick://show?";

/** An address that means the same in the window, in a stored record and in another program. */
export const targetLink = ({ module, kind, id }: Target): string =>
  `${PREFIX}${new URLSearchParams({ module, kind, id })}`;

/** Null for every other address, and for things that this version doesn't know. */
export function readTargetLink(link: string): Target | null {
  if (!link.startsWith(PREFIX)) return null;
  const { module = "", kind = "", id } = Object.fromEntries(new URLSearchParams(link.slice(PREFIX.length)));
  const kinds: readonly string[] | undefined = Object.hasOwn(TARGET_KINDS, module)
    ? TARGET_KINDS[module as keyof Kinds]
    : undefined;
  return kinds?.includes(kind) && id ? ({ module, kind, id } as Target) : null;
}
