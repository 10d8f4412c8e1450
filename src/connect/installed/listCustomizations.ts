/** What a folder and its user give to agents beside MCP servers. */
import { describeHook, enumerateHooks, type HookEntry, hookName } from "../../agents/hooks/hooksFile.ts";
import {
  loadProjectRules,
  loadRootRules,
  loadSkills,
  loadSubagents,
  MEMORIES_FILE,
  readMemoryNotes,
} from "../../agents/rules/index.ts";

type CustomizationKind = "agent" | "skill" | "instruction" | "hook";

export interface CustomizationItem {
  kind: CustomizationKind;
  /**
   * Starts with the path, also for hooks, where the hook's id follows after a space. `scopeOf`
   * relies on this to tell the user's things by their `~/`.
   */
  id: string;
  label: string;
  detail: string;
  /** Relative to the folder; absent for what belongs to the user. */
  path?: string;
  /**
   * Set for hooks only; the row picks its kind of switch by whether it is there.
   */
  hook?: HookEntry;
}

/**
 * With the detail `Runs tests` and the unused field `color` this gives `Runs tests · not used
 * here: color`; without unused fields the detail stays as it is.
 */
const withUnused = (detail: string, unused: readonly string[] = []): string =>
  unused.length > 0 ? `${detail} · not used here: ${unused.join(", ")}` : detail;

/**
 * Returns an object to spread, so that the user's files have no `path` at all and their rows get
 * no button to open it.
 */
const pathIn = (path: string) => (path.startsWith("~/") ? {} : { path });

async function listSubagents(root: string): Promise<CustomizationItem[]> {
  const files = await loadSubagents(root);
  return files.map(({ name, description, path, unused }) => ({
    kind: "agent",
    id: path,
    label: name,
    detail: withUnused(description || "Subagent", unused),
    path,
  }));
}

const listSkills = async (root: string): Promise<CustomizationItem[]> =>
  (await loadSkills(root)).map(({ name, description, path, unused }) => ({
    kind: "skill",
    id: path,
    label: name,
    detail: withUnused(description || "Skill", unused),
    ...pathIn(path),
  }));

async function listInstructions(root: string): Promise<CustomizationItem[]> {
  // Unreadable notes only cost the memories entry, but if either kind of rules can't be loaded the
  // whole list of instructions fails and is left out.
  const [forAll, rules, notes] = await Promise.all([
    loadRootRules(root),
    loadProjectRules(root),
    readMemoryNotes(root).catch(() => []),
  ]);
  // Of the project's rules only `.mdc` files are listed, in whatever case the ending is written.
  const files = rules.filter((rule) => /\.mdc$/i.test(rule.path));
  return [
    ...(forAll ? [{ path: forAll.path, label: "Project rules", detail: forAll.path }] : []),
    ...files.map((rule) => ({ path: rule.path, label: rule.name, detail: rule.description || rule.path })),
    ...(notes.length > 0
      ? [{ path: MEMORIES_FILE, label: "Project memories", detail: notes.join(" · ") }]
      : []),
  ].map((item) => ({ kind: "instruction", id: item.path, ...item }));
}

function hookItem(hook: HookEntry): CustomizationItem {
  const { id, event, source, path } = hook;
  const name = hookName(hook);
  const { kind, text, note } = describeHook(hook);
  // The event is dropped from the detail when the hook is already named after it, and empty parts
  // go as well, so no separator stands beside nothing.
  return {
    kind: "hook",
    id: `${path} ${id}`,
    label: source === "user" ? `${name} (user)` : name,
    detail: [name !== event && event, kind, text, note].filter(Boolean).join(" · "),
    ...pathIn(path),
    hook,
  };
}

const listHooks = async (root: string) => (await enumerateHooks(false, root)).map(hookItem);

/** What can't be read is left out. */
export async function listCustomizations(root: string): Promise<CustomizationItem[]> {
  // Without a folder there are no instructions to read, while the other lists can still hold the
  // user's own things. The order here is the order of the rows.
  const lists = [listSubagents, listSkills, ...(root ? [listInstructions] : []), listHooks];
  // Each list catches its own failure, so one that can't be read doesn't empty the others.
  return (await Promise.all(lists.map((list) => list(root).catch(() => [])))).flat();
}

/** The folder that a switch holds for; the user's own things are on or off everywhere. */
export const scopeOf = ({ id }: CustomizationItem, root: string): string | undefined =>
  id.startsWith("~/") ? undefined : root;
