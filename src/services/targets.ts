/** Ways to the things that the window itself can show. */
import { readTargetLink, type Target } from "../lib/target.ts";
import { createBus } from "./buses.ts";
import { controlPlaneBase } from "./controlPlane/client.ts";

const targets = createBus<Target>();
export const openTarget = targets.publish;
export const subscribeTargets = targets.subscribe;

/** What an address stands for that another window would only show to look at; null for all others. */
function targetOfUrl(url: string): Target | null {
  const { origin, pathname } = URL.parse(url) ?? {};
  if (origin !== URL.parse(controlPlaneBase())?.origin) return readTargetLink(url);
  const [, repository, number] = /^\/core\/([^/]+)\/pulls\/(\d+)$/.exec(pathname ?? "") ?? [];
  if (repository) return { module: "core", kind: "pull", id: `${repository}/${number}` };
  // The address for cloning is the only one that people see of a repository.
  const [, cloned] = /^\/v1\/core\/git\/([^/]+\/[^/]+)\.git$/.exec(pathname ?? "") ?? [];
  return cloned ? { module: "core", kind: "repository", id: cloned } : null;
}

/** Answers whether the address led to something in this window. */
export function openInside(url: string): boolean {
  const target = targetOfUrl(url);
  if (target) openTarget(target);
  return target !== null;
}
