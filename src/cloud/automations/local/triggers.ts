/** Starts automations by themselves, for as long as a window is open. */
import { isBusy } from "../../../agents/session/record.ts";
import type { AgentFleet } from "../../../agents/types.ts";
import { wait } from "../../../lib/wait.ts";
import { createLocalStore } from "../../../services/localStore.ts";
import { getShownTools } from "../../../services/modules/index.ts";
import { getHostRoot } from "../../../services/orchestrator/baseUrl.ts";
import { type FilePlace, onFileSaved } from "../../../services/workspace/changes.ts";
import { absolutePathOf, getWorkspaceRoot } from "../../../services/workspace/index.ts";
import { runLocalAutomation } from "./run.ts";
import { nextScheduledTime } from "./schedule.ts";
import { type LocalAutomation, type LocalTrigger, loadLocalAutomations } from "./store.ts";

type Fleet = () => Pick<AgentFleet, "agents" | "launch">;

const LOOK_MS = 10_000;
/** A window that reloads was not away. */
const RELOAD_MS = 30_000;
/** Whoever saves again and again while typing gets one agent when they are done. */
const QUIET_MS = 5000;

const automationsFor = (trigger: LocalTrigger): LocalAutomation[] =>
  getShownTools().has("automations")
    ? loadLocalAutomations().filter((automation) => automation.trigger === trigger)
    : [];

/** Up to when everything was started that was due, by whichever window: noted when there is something, and at the end. */
const lookedAt = createLocalStore<number>({
  key: "tarnwick.automations.lookedAt",
  read: (stored) => (typeof stored === "number" ? stored : 0),
});

/** The automations that were due after `since` and up to `now`: each once, however many of its times have passed. */
export const dueAutomations = (
  automations: readonly LocalAutomation[],
  since: number,
  now: number,
): LocalAutomation[] =>
  automations.filter(({ schedule = "", createdAt }) => {
    const next = nextScheduledTime(schedule, new Date(Math.max(since, createdAt)));
    return next !== null && next.getTime() <= now;
  });

/**
 * One window at a time looks at the schedules, and the next goes on where it has stopped. Times that pass while the
 * computer sleeps are found when it wakes; those at which no window was open are gone.
 */
export function followSchedules(fleet: Fleet): () => void {
  const end = new AbortController();
  const { signal } = end;
  const openedAt = Date.now();
  /** Answers up to when that was. */
  const look = (since: number): number => {
    const now = Date.now();
    const due = dueAutomations(automationsFor("schedule"), since, now);
    if (due.length > 0) lookedAt.set(now);
    for (const automation of due)
      void runLocalAutomation(automation, fleet().launch, getWorkspaceRoot(), { unattended: true });
    return now;
  };
  const lookWhileChosen = async () => {
    const last = lookedAt.get();
    let since = last >= openedAt - RELOAD_MS && last <= Date.now() ? last : openedAt;
    const note = () => {
      if (automationsFor("schedule").length > 0) lookedAt.set(since);
    };
    globalThis.addEventListener?.("pagehide", note);
    // A window that works on another computer can't start agents here.
    while (!signal.aborted && !getHostRoot()) {
      since = look(since);
      await wait(LOOK_MS, signal);
    }
    globalThis.removeEventListener?.("pagehide", note);
    note();
  };
  const takeTurns = async () => {
    while (!signal.aborted) {
      await navigator.locks.request("tarnwick.automations", { signal }, lookWhileChosen);
      await wait(LOOK_MS, signal);
    }
  };
  takeTurns().catch((error: unknown) => {
    if (!signal.aborted) throw error;
  });
  return () => end.abort();
}

/** Hears of what the user saves, not of what agents write. */
export function followSaves(fleet: Fleet, quietMs = QUIET_MS): () => void {
  /** Automation → folder of the saved file. */
  const waiting = new Map<string, string>();
  const latestSessions = new Map<string, string | null>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isAtWork = (id: string) => {
    const session = fleet().agents.find((agent) => agent.id === latestSessions.get(id));
    return session !== undefined && isBusy(session);
  };
  const start = () => {
    const pending = automationsFor("onSave").flatMap((automation) => {
      const root = waiting.get(automation.id);
      return root === undefined ? [] : [{ automation, root }];
    });
    waiting.clear();
    for (const { automation, root } of pending) {
      if (isAtWork(automation.id)) waiting.set(automation.id, root);
      else
        void runLocalAutomation(automation, fleet().launch, root, { unattended: true }).then((session) =>
          latestSessions.set(automation.id, session),
        );
    }
    // Their agents are still busy with an earlier save.
    if (waiting.size > 0) timer = setTimeout(start, quietMs);
  };
  const saved = ({ root, path }: FilePlace) => {
    const file = absolutePathOf({ path }, root);
    const concerned = automationsFor("onSave").filter(
      (automation) => !automation.root || file.startsWith(`${automation.root.replace(/\/$/, "")}/`),
    );
    if (concerned.length === 0) return;
    for (const { id } of concerned) waiting.set(id, root);
    clearTimeout(timer);
    timer = setTimeout(start, quietMs);
  };
  const stop = onFileSaved(saved);
  return () => {
    stop();
    clearTimeout(timer);
  };
}
