/** Which sessions the list shows, in which groups and order. */

import { isBusy } from "../../agents/session/record.ts";
import type { ListedSession } from "../../agents/types.ts";
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { baseName, pathTail, withoutTrailingSeparators } from "../../lib/paths.ts";
import { hostedRepoName, remoteRepoPath } from "../../services/git/remoteUrls.ts";
import { getRepoStatus } from "../../services/repos/index.ts";
import { ARCHIVED_GROUP_KEY, type SessionViewPrefs } from "../../services/sessionView.ts";
import type { WorkspaceFolder } from "../../services/workspace/index.ts";
import {
  isSessionUnread,
  type SessionBucket,
  sessionActivityTime,
  sessionBucket,
  sessionStatusDot,
} from "./activity.ts";
import { prStateFilterValue, sessionEnvironment, sessionGitBadge } from "./checkout.ts";

export interface SessionGroup {
  key: string;
  label: string;
  agents: ListedSession[];
  /** The open folder that an empty group stands for. */
  root?: string;
}
/**
 * A smaller order stands higher. Pinned has -1, which the sort in groupSessions treats as above
 * everything else.
 */
interface GroupPlace {
  key: string;
  label: string;
  order: number;
}

export const PINNED_GROUP_KEY = "pinned";
const SOURCE = "desktop";
const BUCKET_FILTERS = ["needs-attention", "working", "draft", "done"];
const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * "unread" matters only when no bucket is chosen beside it. With ["unread", "pr-open"] the session
 * must be unread, whatever its bucket; with ["unread", "working"] only the bucket "working"
 * passes, read or not.
 */
function passesStatusFilter(session: ListedSession, status: readonly string[]): boolean {
  const bucket = sessionBucket(session);
  // Archived sessions are never let through here; shownGroups collects them separately.
  if (bucket === "archived") return false;
  // With no status but "unread" chosen, the unread ones are what the user wants to see.
  const onlyUnread = status.includes("unread") && !BUCKET_FILTERS.some((filter) => status.includes(filter));
  return onlyUnread ? isSessionUnread(session) : status.includes(bucket);
}

/**
 * The status list holds two kinds of values, and a session must match in both: with ["working",
 * "pr-open"] a working session whose pull request is merged stays hidden.
 */
const sessionPassesFilters = (session: ListedSession, prefs: SessionViewPrefs): boolean =>
  passesStatusFilter(session, prefs.status) &&
  prefs.status.includes(prStateFilterValue(sessionGitBadge(session))) &&
  passesPlaceFilters(session, prefs);

const passesPlaceFilters = (session: ListedSession, { env, source }: SessionViewPrefs) =>
  env.includes(sessionEnvironment(session)) && source.includes(SOURCE);

// Labels

type Place = Pick<ListedSession, "workspaceRoot">;

/**
 * The host is added only for a folder that has one: "app · box" for a folder "app" on host "box",
 * otherwise just "app".
 */
function workspaceGroupLabel({ workspaceRoot }: Place): string {
  if (!workspaceRoot) return "Primary workspace";
  const host = hostOfFolder(workspaceRoot);
  return `${baseName(workspaceRoot)}${host && ` · ${host}`}`;
}

/** "owner/repo", from the end of whatever address the remote has. */
export const repoSlugFromRemote = (url: string): string =>
  hostedRepoName(url) ?? (url && pathTail(remoteRepoPath(url) ?? url.trim().replace(/\.git$/, ""), 2));

const CLOUD_ROOT = "cloud://";

function repositoryGroupLabel(place: Place): string {
  const root = withoutTrailingSeparators(place.workspaceRoot ?? "");
  if (root.startsWith(CLOUD_ROOT)) return root.slice(CLOUD_ROOT.length);
  const remote = root && getRepoStatus(root)?.remoteUrl;
  return (remote && repoSlugFromRemote(remote)) || workspaceGroupLabel(place);
}

/**
 * Today and yesterday are counted from local midnight, the week and the month backwards from this
 * moment. At 10:00 on a Wednesday, Tuesday 09:00 is "Yesterday", and the Wednesday before at 11:00
 * still "This Week", at 09:00 no longer.
 */
function updatedBucket(time: number, now = Date.now()): GroupPlace {
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  if (time >= midnight) return { key: "today", label: "Today", order: 0 };
  if (time >= midnight - DAY_MS) return { key: "yesterday", label: "Yesterday", order: 1 };
  if (time >= now - 7 * DAY_MS) return { key: "week", label: "This Week", order: 2 };
  if (time >= now - 30 * DAY_MS) return { key: "month", label: "This Month", order: 3 };
  return { key: "older", label: "Older", order: 4 };
}

const STATUS_GROUP_INFO: Record<SessionBucket, Omit<GroupPlace, "key">> = {
  "needs-attention": { label: "Needs Attention", order: 0 },
  working: { label: "Working", order: 1 },
  draft: { label: "Draft", order: 2 },
  done: { label: "Done", order: 3 },
  archived: { label: "Archived", order: 4 },
};

/**
 * By repository the label is also the key, so two folders with the same slug share a group. By
 * workspace the key is the path, which keeps folders with equal names apart. Sessions without a
 * folder get the smaller order.
 */
function folderPlace(place: Place, groupBy: "repository" | "workspace"): GroupPlace {
  const order = place.workspaceRoot ? 1 : 0;
  if (groupBy === "workspace")
    return { key: `ws:${place.workspaceRoot ?? ""}`, label: workspaceGroupLabel(place), order };
  const label = repositoryGroupLabel(place);
  return { key: `repo:${label}`, label, order };
}

function groupPlaceOf(session: ListedSession, groupBy: SessionViewPrefs["groupBy"]): GroupPlace {
  // Checked before the grouping, so a pinned session leaves its usual group under every choice of
  // groupBy.
  if (session.pinned) return { key: PINNED_GROUP_KEY, label: "Pinned", order: -1 };
  switch (groupBy) {
    case "updated":
      // A session without any time would have 0 and land in "Older"; it counts as active now
      // instead.
      return updatedBucket(sessionActivityTime(session) || Date.now());
    case "status": {
      const bucket = sessionBucket(session);
      return { key: `st:${bucket}`, ...STATUS_GROUP_INFO[bucket] };
    }
    case "environment":
      return sessionEnvironment(session) === "cloud"
        ? { key: "env:cloud", label: "Cloud", order: 0 }
        : { key: "env:local", label: "Local", order: 1 };
    case "repository":
      return folderPlace(session, "repository");
    default:
      return folderPlace(session, "workspace");
  }
}

// Groups

const newestFirst = (a: ListedSession, b: ListedSession) => sessionActivityTime(b) - sessionActivityTime(a);
const isWaiting = (session: ListedSession) => sessionStatusDot(session).state === "is-wait";
/**
 * Sessions waiting for an answer come first, then the other busy ones, then the rest. Each
 * difference of 0 passes on to the next test, and the latest activity decides last.
 */
const busyFirst = (a: ListedSession, b: ListedSession) =>
  Number(isWaiting(b)) - Number(isWaiting(a)) || Number(isBusy(b)) - Number(isBusy(a)) || newestFirst(a, b);

/** Pinned sessions come first, in a group of their own; open folders have a group also without sessions. */
function groupSessions(
  sessions: readonly ListedSession[],
  prefs: SessionViewPrefs,
  openFolders: readonly WorkspaceFolder[] = [],
): SessionGroup[] {
  const { groupBy } = prefs;
  // Keyed by place, so the first session of a place sets the label and order of its group.
  const groups = new Map<string, SessionGroup & GroupPlace>();
  for (const session of sessions) {
    if (!sessionPassesFilters(session, prefs)) continue;
    const place = groupPlaceOf(session, groupBy);
    const group = groups.get(place.key);
    if (group) group.agents.push(session);
    else groups.set(place.key, { ...place, agents: [session] });
  }
  if (groupBy === "repository" || groupBy === "workspace") {
    // Must follow the loop over the sessions: a group that already exists keeps its label and
    // sessions and only gains the root, while a missing one is added empty.
    for (const { root, name } of openFolders) {
      const place = folderPlace({ workspaceRoot: root }, groupBy);
      // The user may have given the folder a name of its own.
      const label = place.label === baseName(root) ? name : place.label;
      const known = groups.get(place.key);
      if (known) known.root = root;
      else groups.set(place.key, { ...place, label, root, agents: [] });
    }
  }
  // In a long list, what belongs to the open project or waits for the user would lie out of sight.
  const openKeys =
    groupBy === "repository" || groupBy === "workspace"
      ? openFolders.map(({ root }) => folderPlace({ workspaceRoot: root }, groupBy).key)
      : [];
  // 0 for a group of an open folder, 1 for another with a waiting session, 2 for the rest. If no
  // folder is open, or the grouping isn't by folder, each group gets 2 and the order of the places
  // decides.
  const urgency = ({ key, agents }: SessionGroup) =>
    openKeys.includes(key) ? 0 : openKeys.length > 0 && agents.some(isWaiting) ? 1 : 2;
  // Pinned is compared by order alone, before urgency, so an open project can't rise above it.
  // Equal groups are sorted by label, and order is dropped from the result.
  return [...groups.values()]
    .sort((a, b) =>
      a.order < 0 || b.order < 0
        ? a.order - b.order
        : urgency(a) - urgency(b) || a.order - b.order || a.label.localeCompare(b.label),
    )
    .map(({ order: _, ...group }) => ({ ...group, agents: group.agents.sort(busyFirst) }));
}

/** All that the list shows. The status filters don't apply to archived sessions, which come last. */
export function shownGroups(
  sessions: readonly ListedSession[],
  prefs: SessionViewPrefs,
  openFolders: readonly WorkspaceFolder[],
): SessionGroup[] {
  const groups = groupSessions(sessions, prefs, openFolders);
  // The place filters still apply. filter makes a new array, so sorting it leaves the caller's
  // list as it was.
  const archived = prefs.showArchived
    ? sessions.filter((session) => session.archived && passesPlaceFilters(session, prefs)).sort(newestFirst)
    : [];
  // The group is left out when no archived session remains, so no empty heading appears.
  return archived.length > 0
    ? [...groups, { key: ARCHIVED_GROUP_KEY, label: "Archived", agents: archived }]
    : groups;
}
