/**
 * What the views of one repository share: its state, kept current while somebody looks, and the way in which
 * every action runs. It outlives the views, so that a message half written waits for the user's return.
 */

import { saveBeforeGit } from "../../app/documents/saveBeforeGit.ts";
import { failureNote, type Note, warningNote } from "../../app/work/failureNote.ts";
import { createListeners } from "../../lib/listeners.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { sameValue } from "../../lib/sameValue.ts";
import { getDraft, setDraft } from "../../services/drafts.ts";
import { hasGitignore } from "../../services/git/gitignore.ts";
import { indexHistory } from "../../services/git/log.ts";
import { letGitChange } from "../../services/git/look.ts";
import { gitInit, holdsRepositories } from "../../services/git/publish.ts";
import { getCurrentPullRequest, type PullRequestStatus } from "../../services/git/pullRequests.ts";
import { fetchPrune, getShownRemote } from "../../services/git/remotes.ts";
import { type GitActionResult, type GitWait, getGitWait } from "../../services/git/run.ts";
import { type GitStatus, getGitStatus, getQuickStatus, whyNoRepository } from "../../services/git/status.ts";
import { createLooks } from "../../services/looks.ts";
import { notifyWorkspaceChanged, onWorkspaceChanged } from "../../services/workspace/changes.ts";
import { mayUseSignIns } from "../../services/workspace/folderTrust.ts";

/** What the user prepares for the next commit. */
interface CommitDraft {
  message: string;
  amend: boolean;
  /** The commit that was the last one when "Amend" was ticked. */
  amended?: string | undefined;
  signoff: boolean;
}

export interface RepositoryState {
  /** Null until it was read for the first time. */
  status: GitStatus | null;
  pullRequest: PullRequestStatus;
  /** Where the branch is pushed to; "" without a remote. */
  remote: string;
  hasGitignore: boolean;
  /** Why git can't work here, other than that there is no repository yet. */
  problem: string;
  /** The folder is no repository, but holds some. */
  surrounds: boolean;
  /** An action runs; the next one has to wait. */
  busy: boolean;
  /** The action has waited for this for so long that the user may want to stop it. */
  waitsFor: GitWait | null;
  note: Note | null;
  draft: CommitDraft;
  /** Grows with every change, after which branches, stashes and the like may be others. */
  revision: number;
}

interface ActionOptions {
  /** What git changes, as for `saveBeforeGit`; without it that may be any file. */
  files?: readonly string[];
  /** Shown while the action runs. */
  working?: string;
  /** Shown when it has worked. */
  done?: string | ((output: string) => string);
}

export interface Repository {
  readonly root: string;
  get(): RepositoryState;
  subscribe(listener: () => void): () => void;
  /** Keeps the state current until the answered function is called. */
  watch(): () => void;
  refresh(): Promise<void>;
  refreshPullRequest(): Promise<void>;
  /** Runs one action at a time; a failure becomes the note. */
  run(action: () => Promise<GitActionResult>, options?: ActionOptions): Promise<GitActionResult>;
  setNote(note: Note | null): void;
  setDraft(changes: Partial<CommitDraft>): void;
}

const NO_DRAFT: CommitDraft = { message: "", amend: false, signoff: false };

const POLL_MS = 1500;
/** In a large repository looking takes its time: at most a tenth of all time goes into it. */
const REST_FACTOR = 9;
/** While nothing changes, the time between two looks grows up to this many times. */
const QUIET_FACTOR = 5;
const FETCH_MS = 180_000;
const SLOW_MS = 5000;

const repositories = new Map<string, Repository>();

export function getRepository(root: string): Repository {
  const known = repositories.get(root) ?? createRepository(root);
  repositories.set(root, known);
  return known;
}

function createRepository(root: string): Repository {
  let state: RepositoryState = {
    status: null,
    pullRequest: { exists: false },
    remote: "origin",
    hasGitignore: true,
    problem: "",
    surrounds: false,
    busy: false,
    waitsFor: null,
    note: null,
    draft: NO_DRAFT,
    revision: 0,
  };
  const listeners = createListeners();
  const set = (changes: Partial<RepositoryState>) => {
    state = { ...state, ...changes };
    listeners.notify();
  };

  let started = 0;
  let newest = 0;
  /** Null when a look that began later has answered already. */
  async function readStatus(): Promise<GitStatus | null> {
    const turn = ++started;
    const status = await getGitStatus(root);
    if (turn < newest) return null;
    newest = turn;
    return status;
  }
  /** What was told goes, but not its place: the list below must not move from under the pointer. */
  const pastNote = (): Note | null => (state.note?.kind === "info" ? { ...state.note, isPast: true } : null);
  /** The numbers after an action are still counted: its note stays. */
  let isSettling = false;
  /** Looks in a row that found nothing new. */
  let quietLooks = 0;
  function showStatus(status: GitStatus | null): void {
    quietLooks++;
    if (!status || JSON.stringify(status) === JSON.stringify(state.status)) return;
    quietLooks = 0;
    const before = state.status;
    // What the last action came to is old news by now. A failure is when what it has stopped is over, or its branch is left.
    const isEnded = Boolean(before?.operation) && before?.operation !== status.operation;
    const isOver = isEnded || (before !== null && before.branch !== status.branch);
    const isNews = state.busy || isSettling || (state.note?.kind === "error" && !isOver);
    const note = isNews ? state.note : pastNote();
    set({ status, note, revision: state.revision + 1 });
    const decisive = ["branch", "upstream", "ahead"] as const;
    if (decisive.some((part) => before?.[part] !== status[part])) void refreshPullRequest();
  }

  let hasLooked = false;
  let triedToStart = false;
  async function refresh(): Promise<void> {
    const [read, remote, ignore] = await Promise.all([
      readStatus(),
      getShownRemote(root),
      hasGitignore(root),
    ]);
    let status = read;
    let problem = "";
    let isNew = false;
    if (status && !status.isRepo) {
      const reason = await whyNoRepository(root);
      problem = reason ?? "";
      if (reason === null && !hasLooked) {
        hasLooked = true;
        set({ surrounds: await holdsRepositories(root) });
      }
      // Where the user would be asked first, nothing may begin by itself.
      if (reason === null && !triedToStart && !state.surrounds && mayUseSignIns(root)) {
        triedToStart = true;
        if ((await gitInit(root)).ok) {
          status = await readStatus();
          isNew = true;
        }
      }
    }
    set({ remote, hasGitignore: ignore, problem });
    showStatus(status);
    if (isNew) set({ note: { kind: "info", text: "Initialized a git repository to track changes." } });
  }

  async function refreshPullRequest(): Promise<void> {
    if (!state.remote) return set({ pullRequest: { exists: false } });
    const branch = state.status?.branch;
    const pullRequest = await getCurrentPullRequest(root).catch(() => {
      const { pullRequest: known } = state;
      return known.exists && known.headRef === branch ? known : ({ exists: false } as const);
    });
    if (state.status?.branch === branch) set({ pullRequest });
  }

  /** Files move to their new place at once; the numbers follow. */
  async function showQuickly(): Promise<void> {
    if (!state.status?.isRepo) return refresh();
    const turn = ++started;
    const status = await getQuickStatus(root, state.status);
    if (!status || turn < newest) return;
    newest = turn;
    showStatus(status);
  }

  let isOwnChange = false;
  async function run(
    action: () => Promise<GitActionResult>,
    options: ActionOptions = {},
  ): Promise<GitActionResult> {
    if (state.busy) return { ok: false, output: "" };
    set({ busy: true, note: options.working ? { kind: "info", text: options.working } : pastNote() });
    const toFailure = (error: unknown): GitActionResult => ({ ok: false, output: messageOf(error) });
    // First, since what an action does may depend on settings that count only where the user trusts the folder.
    const mayGoOn = (await letGitChange(root)) && (await saveBeforeGit(root, options.files).catch(toFailure));
    if (mayGoOn === false) {
      set({ busy: false, note: pastNote() });
      return { ok: false, output: "" };
    }
    const slow = setInterval(() => {
      const waitsFor = getGitWait(root);
      if (state.waitsFor !== waitsFor) set({ waitsFor });
    }, SLOW_MS);
    const result = mayGoOn === true ? await action().catch(toFailure) : mayGoOn;
    clearInterval(slow);
    const done = typeof options.done === "function" ? options.done(result.output) : options.done;
    const text = [done, result.remark].filter(Boolean).join(" ");
    const told: Note | null = text ? { kind: "info", text } : pastNote();
    const note = result.ok ? (warningNote(result.output) ?? told) : failureNote(result.output);
    set({ waitsFor: null, note });
    await showQuickly().catch(() => {});
    set({ busy: false, revision: state.revision + 1 });
    isOwnChange = true;
    notifyWorkspaceChanged();
    isOwnChange = false;
    isSettling = true;
    await refresh().catch(() => {});
    isSettling = false;
    return result;
  }

  let watchers = 0;
  let stopWatching = () => {};
  let lastFetch = 0;
  function startWatching(): () => void {
    let stopped = false;
    let timer: ReturnType<typeof setTimeout>;
    const look = async () => {
      const start = performance.now();
      if (!document.hidden) {
        const status = await readStatus().catch(() => null);
        // Only a full refresh tells whether there still is a repository.
        if (!stopped && status?.isRepo && state.status?.isRepo) showStatus(status);
      }
      const took = performance.now() - start;
      const rest = REST_FACTOR * Math.min(QUIET_FACTOR, 1 + quietLooks / 3);
      clearTimeout(timer);
      if (!stopped) timer = setTimeout(look, Math.max(POLL_MS, rest * took));
    };
    // Whoever comes back has perhaps been at work elsewhere.
    const lookAgain = () => {
      clearTimeout(timer);
      timer = setTimeout(look);
    };
    window.addEventListener("focus", lookAgain);
    const fetchNow = async () => {
      if (document.hidden || !state.status?.isRepo || !state.remote || state.busy) return;
      // Whoever made the folder would learn that it was opened.
      if (!mayUseSignIns(root)) return;
      if (Date.now() - lastFetch < FETCH_MS) return;
      lastFetch = Date.now();
      await fetchPrune(root).catch(() => {});
      if (!stopped) await Promise.all([refresh().catch(() => {}), refreshPullRequest()]);
    };
    const changes = createLooks(async () => {
      const { revision } = state;
      await refresh().catch(() => {});
      // A line that was written anew leaves the status as it was, but not what an open difference shows.
      if (!stopped && state.revision === revision) set({ revision: revision + 1 });
    });
    const stopListening = onWorkspaceChanged(() => {
      if (!isOwnChange) changes.soon();
    });
    const fetchTimer = setInterval(fetchNow, POLL_MS);
    const first = refresh().catch((error: unknown) => set({ note: failureNote(String(error)) }));
    void first.then(() => (stopped ? undefined : look()));
    void first.then(() => indexHistory(root)).catch(() => {});
    return () => {
      stopped = true;
      stopListening();
      window.removeEventListener("focus", lookAgain);
      clearTimeout(timer);
      changes.stop();
      clearInterval(fetchTimer);
    };
  }

  const draftName = `commit in ${root}`;
  const get = () => {
    const draft = getDraft<CommitDraft>(draftName) ?? NO_DRAFT;
    if (draft !== state.draft) state = { ...state, draft };
    return state;
  };

  return {
    root,
    get,
    subscribe: listeners.add,
    watch() {
      if (watchers === 0) stopWatching = startWatching();
      watchers++;
      return () => {
        watchers--;
        if (watchers === 0) stopWatching();
      };
    },
    refresh,
    refreshPullRequest,
    run,
    setNote: (note) => set({ note }),
    setDraft(changes) {
      const draft = { ...get().draft, ...changes };
      setDraft(draftName, sameValue(draft, NO_DRAFT) ? undefined : draft);
      listeners.notify();
    },
  };
}
