/*
 * Polls the cloud for runs, merges the newest ones with an optional longer list, and hands them
 * out both as records and as session entries. The query cache is shared, so the list and the
 * notices work from the same data, while a module-wide switch decides whether older runs are
 * fetched. Entries are cached by record and marks to keep their identity between polls. The
 * notices compare each list with the previous one to find runs that have just ended.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect, useMemo, useRef } from "react";
import { showSessionNotification } from "../../agents/fleet/notices.ts";
import { sessionDisplayTitle } from "../../agents/session/record.ts";
import type { AgentSession } from "../../agents/types.ts";
import { showError } from "../../app/notices/notices.ts";
import { useStored } from "../../app/useStored.ts";
import type { CloudRunRecord } from "../../lib/cloudRuns/records.ts";
import { createState } from "../../lib/createState.ts";
import { getAccount } from "../../services/account.ts";
import {
  deleteCloudSession,
  hasCloudToken,
  isRunActive,
  isRunFailed,
  listCloudSessions,
  onCloudRunsChange,
} from "../../services/cloudRuns/index.ts";
import { getSessionViewPrefs, onSessionViewChange } from "../../services/sessionView.ts";
import { cloudRunToSession } from "./cloudRunSession.ts";
import { type CloudRunMarks, getCloudRunMarks, onCloudRunMarksChange, removeCloudRunMarks } from "./marks.ts";

const POLL_ACTIVE_MS = 3000;
const POLL_IDLE_MS = 20_000;
const NO_RUNS: readonly CloudRunRecord[] = [];

/** More than anybody has. */
const ALL = 5000;
const KNOWN_MS = 5 * 60_000;

/**
 * Shared by all users of the hook; nothing here turns it off again, so older runs stay wanted
 * until the module is loaded anew.
 */
const older = createState({ areWanted: false });
/** The list holds the newest ones, until somebody looks for others. */
export const showOlderRuns = (): void => {
  if (!older.get().areWanted) older.set({ areWanted: true });
};

const readScope = () => (getSessionViewPrefs().teamRuns ? "team" : "mine");

export interface CloudRuns {
  runs: readonly CloudRunRecord[];
  /** The runs as entries of the session list. */
  agents: readonly AgentSession[];
  remove(runId: string): Promise<void>;
}

/** The user's cloud runs, or the team's. All who ask share one look at the cloud. */
export function useCloudRuns(): CloudRuns {
  const scope = useStored(onSessionViewChange, readScope);
  const marks = useStored(onCloudRunMarksChange, getCloudRunMarks);
  const client = useQueryClient();
  // Account and scope are part of the key, so switching either one reads another cache entry
  // instead of showing the previous list.
  const queryKey = ["cloud", getAccount()?.email, "runs", scope];
  const { areWanted } = useStored(older.subscribe, older.get);
  const once = { retry: false, networkMode: "always" } as const;
  const { data: newest = NO_RUNS, refetch } = useQuery<readonly CloudRunRecord[]>({
    queryKey,
    queryFn: () => listCloudSessions(scope),
    enabled: hasCloudToken(),
    ...once,
    // One active run among the newest is enough for a look every 3 seconds; with none, or before
    // any data has come, it is every 20.
    refetchInterval: ({ state }) => (state.data?.some(isRunActive) ? POLL_ACTIVE_MS : POLL_IDLE_MS),
    // A run's end is told also to those who look elsewhere.
    refetchIntervalInBackground: true,
  });
  // Extends queryKey on purpose: query filters match by prefix, so remove reaches both lists with
  // the one shorter key.
  const allKey = [...queryKey, "all"];
  const { data: all = NO_RUNS } = useQuery<readonly CloudRunRecord[]>({
    queryKey: allKey,
    queryFn: () => listCloudSessions(scope, ALL),
    enabled: hasCloudToken() && areWanted,
    staleTime: KNOWN_MS,
    refetchInterval: KNOWN_MS,
    ...once,
  });
  // The newest list is polled more often, so its copy of a run wins: newest [c, b] and all [c, b,
  // a] give [c, b, a], with only a from the longer list.
  const runs = useMemo(() => {
    const known = new Set(newest.map(({ id }) => id));
    return all.length > 0 ? [...newest, ...all.filter(({ id }) => !known.has(id))] : newest;
  }, [newest, all]);
  useEffect(() => onCloudRunsChange(() => void refetch()), [refetch]);
  const agents = useMemo(() => runs.map((run) => entryOf(run, marks[run.id])), [runs, marks]);

  const remove = async (runId: string) => {
    // Stops requests already under way, since an answer from before the deletion would bring the
    // row back.
    await client.cancelQueries({ queryKey });
    // Kept for the catch below: the row goes at once, and returns if the deletion fails. The marks
    // are removed only after the cloud has agreed, so a restored run still has them.
    const before = client.getQueriesData<readonly CloudRunRecord[]>({ queryKey });
    client.setQueriesData<readonly CloudRunRecord[]>({ queryKey }, (known) =>
      known?.filter(({ id }) => id !== runId),
    );
    try {
      await deleteCloudSession(runId);
      removeCloudRunMarks(runId);
    } catch (reason) {
      for (const [key, known] of before) client.setQueryData(key, known);
      showError(reason);
    }
  };
  return { runs, agents, remove };
}

/**
 * Keyed weakly by the record, so an entry can go once its record is dropped. Query results keep
 * the objects of unchanged runs between polls, which is what makes the lookup hit.
 */
const entries = new WeakMap<CloudRunRecord, { marks: CloudRunMarks | undefined; entry: AgentSession }>();

/** The run as an entry of the session list: the same object, and so the same row, until the run or its marks change. */
function entryOf(run: CloudRunRecord, marks: CloudRunMarks | undefined): AgentSession {
  const known = entries.get(run);
  if (known && known.marks === marks) return known.entry;
  const entry = cloudRunToSession(run, marks);
  entries.set(run, { marks, entry });
  return entry;
}

/** Tells on the desktop of runs that have come to their end. */
export function useCloudRunNotices(): void {
  const { runs } = useCloudRuns();
  // Starts empty, so runs that had already ended when the list first came are not announced.
  const before = useRef(NO_RUNS);
  useEffect(() => {
    const wasActive = new Set(before.current.filter(isRunActive).map(({ id }) => id));
    before.current = runs;
    for (const run of runs) {
      // Only a run that was active in the previous list and isn't now gets through; one first seen
      // after its end stays silent.
      if (!wasActive.has(run.id) || isRunActive(run)) continue;
      // Marks are read here rather than subscribed to for the effect, so that changing one doesn't
      // run it again.
      const entry = entryOf(run, getCloudRunMarks()[run.id]);
      void showSessionNotification({
        kind: isRunFailed(run) ? "failed" : "completed",
        title: sessionDisplayTitle(entry),
        body: isRunFailed(run) ? `Cloud run ${run.state}.` : "Cloud run finished.",
        sessionId: entry.id,
      });
    }
  }, [runs]);
}
