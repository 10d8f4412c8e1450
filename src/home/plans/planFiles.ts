/** Plans that were kept: those of the project in its own folder, the user's own below the home folder. */

import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { freeSlug } from "../../lib/slug.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { exec, readFile, readFileIfExists, writeFile } from "../../services/orchestrator/index.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { planSlug, planTitle } from "./planText.ts";

export interface PlanRecord {
  /** The file's name without ".md". */
  id: string;
  title: string;
  markdown: string;
  scope: "workspace" | "user";
  path: string;
}

const PLANS_DIR = ".tarnwick/plans";
const isPlan = (name: string) => name.endsWith(".md");

async function listWorkspacePlans(): Promise<string[]> {
  // Without an open folder the service would look into one of its own.
  if (!getWorkspaceRoot()) return [];
  const { stdout } = await exec(`ls -1 ${PLANS_DIR} 2>/dev/null || true`);
  return stdout
    .split("\n")
    .map((line) => line.trim())
    .filter(isPlan);
}

async function listUserPlans(): Promise<string[]> {
  const entries = (await getDesktopBridge()?.userFs.list(PLANS_DIR)) ?? [];
  return entries.filter(({ dir, name }) => !dir && isPlan(name)).map(({ name }) => name);
}

async function loadFolder(
  scope: PlanRecord["scope"],
  list: () => Promise<string[]>,
  read: (path: string) => Promise<string | null | undefined>,
): Promise<PlanRecord[]> {
  const names = await list().catch(() => []);
  const texts = await Promise.all(names.map((name) => read(`${PLANS_DIR}/${name}`).catch(() => null)));
  return names.flatMap((name, i) => {
    const markdown = texts[i];
    if (markdown === null || markdown === undefined) return [];
    const path = `${scope === "user" ? "~/" : ""}${PLANS_DIR}/${name}`;
    return [{ id: name.slice(0, -".md".length), title: planTitle(markdown), markdown, scope, path }];
  });
}

/** What can't be read is left out. */
export async function loadPlans(): Promise<PlanRecord[]> {
  const both = await Promise.all([
    loadFolder("workspace", listWorkspacePlans, async (path) => (await readFile(path)).content),
    loadFolder("user", listUserPlans, async (path) => getDesktopBridge()?.userFs.read(path)),
  ]);
  return both.flat();
}

/** A plan that is new takes no other's place, whatever its title. */
export async function saveNewPlan(markdown: string): Promise<string> {
  const taken = new Set((await listWorkspacePlans()).map((name) => name.toLowerCase()));
  const slug = await freeSlug(planSlug(planTitle(markdown)), async (name) => taken.has(`${name}.md`));
  return savePlan(markdown, slug);
}

/** Agents tick off what they have done while somebody reads or writes here. */
export const isPlanChanged = async (slug: string, read: string): Promise<boolean> =>
  (await readFile(workspacePath(slug))).content !== read;

const workspacePath = (slug: string) => `${PLANS_DIR}/${slug}.md`;

/** Writes over a plan of the same name. Answers the name. */
export async function savePlan(markdown: string, slug = planSlug(planTitle(markdown))): Promise<string> {
  if (!getWorkspaceRoot()) throw new Error("Open a folder first: plans are kept in it.");
  await writeFile(workspacePath(slug), `${markdown.trimEnd()}\n`);
  return slug;
}

/** Answers what brings it back. */
export async function deletePlan(slug: string): Promise<() => Promise<void>> {
  const place = [workspacePath(slug), getWorkspaceRoot()] as const;
  const text = await readFileIfExists(...place);
  const { code, stderr } = await exec(`rm -f -- ${quoteShellArg(place[0])}`);
  if (code !== 0) throw new Error(`The plan could not be deleted. ${stderr.trim()}`);
  return async () => {
    if (text !== null) await writeFile(place[0], text, place[1]);
  };
}
