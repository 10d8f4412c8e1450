/** A cloud run's steps as the events that the thread draws. */
import type { CloudRunStep } from "../../lib/cloudRuns/records.ts";
import type { SessionEvent, SessionEventFields, SessionEventType } from "../../lib/sessionEvents.ts";
import { clipCloudStepText, normalizeCloudStep, valueToText } from "../../services/cloudRuns/index.ts";
import { classifyToolKind, parseCloudToolCall, pathLikeTarget } from "./toolCall.ts";

type Operation = Partial<SessionEventFields<"operation">>;

/** What has been read of a run so far. */
interface RunFold {
  runId: string;
  /**
   * Only ever appended to, since new ids are taken from its length.
   */
  events: SessionEvent[];
  /** What the user has said since the run began. */
  followUps: string[];
  /** When the newest thing that the user said was taken up. */
  turnStartedAt: string | null;
  /**
   * Set by the first `user` step; later ones begin turns.
   */
  hasTask: boolean;
  /** Nobody works until the user says more. */
  isOver: boolean;
  /** A tool call that has no result yet. */
  call: Operation | null;
  /** A setup command that is at work. */
  terminal: string | null;
}

/**
 * A step made uniform for the handlers: `at` is filled in when the step has no time, and `field`
 * gives an empty string when none of the names says anything.
 */
interface Step {
  at: string;
  text: string;
  payload: Record<string, unknown>;
  /** The first of these fields that says something. */
  field(...names: string[]): string;
}

const AGENT_NAME = "Cloud agent";

/**
 * What each kind of step does to the fold, which the handlers change in place. Kinds that aren't
 * here fall through to `REMARKS` and then to a plain status line. The functions named here stand
 * further down, which works because function declarations are hoisted.
 */
const HANDLERS = mapOf<(fold: RunFold, step: Step) => void>({
  user(fold, step) {
    // The first is the run's task, which stands above everything anyway.
    if (fold.hasTask) beginTurn(fold, step);
    fold.hasTask = true;
  },
  // While a turn is at work, the words steer it; once it is over, they begin the next one.
  follow_up(fold, step) {
    if (fold.isOver) beginTurn(fold, step);
    else add(fold, step, "steered", { message: step.text });
  },
  // Drops the open call without an event, so that no later step can report it as ended well.
  // `isOver` lets the next follow-up begin a turn.
  stopped(fold) {
    fold.call = null;
    fold.isOver = true;
  },
  cloned: (fold, step) =>
    addOutcome(fold, step, "Cloned", step.field("repo") || "the repository", {
      ok: true,
      icon: "git-branch",
    }),
  clone_failed(fold, step) {
    const target = step.field("repo") || "the repository";
    addOutcome(fold, step, "Could not clone", target, { ok: false, icon: "git-branch" });
    add(fold, step, "status", { label: clipCloudStepText(step.field("error"), 200) });
  },
  setup_start: beginSetup,
  setup_started: beginSetup,
  // Closes the terminal that a setup start has opened, or opens one from its own `command` when no
  // start was told. Output goes before the end event, and all of them share the terminal's id.
  setup_result(fold, step) {
    const id = fold.terminal ?? openTerminal(fold, step);
    // A missing or non-numeric `rc` counts as 0, so the output is then shown as stdout.
    const code = typeof step.payload.rc === "number" ? step.payload.rc : 0;
    const chunk = step.field("output");
    if (chunk) add(fold, step, "terminal", { id, chunk, stream: code === 0 ? "stdout" : "stderr" });
    add(fold, step, "terminal", { id, exit_code: code, done: true });
    fold.terminal = null;
  },
  plan(fold, step) {
    const { steps } = step.payload;
    // Entries without text are dropped, and a plan with nothing left adds no event.
    const texts = Array.isArray(steps) ? steps.map(valueToText).filter(Boolean) : [];
    if (texts.length > 0) add(fold, step, "plan", { steps: texts });
  },
  thinking: (fold, step) => add(fold, step, "thinking", { text: step.text || step.field("text") }),
  message: addWords,
  assistant: addWords,
  tool_call(fold, step) {
    // A new call means that the former one is done: if no result came for it, it is closed as ok.
    // Without an open call this does nothing.
    endCall(fold, step, true);
    const { name, arg } = parseCloudToolCall(step.payload.call);
    const path = pathLikeTarget(arg);
    // Kept without `inflight`, so that `endCall` can repeat the same verb and target in the
    // closing event. "src/a.ts" is given as a path, "npm test" as a target.
    fold.call = {
      verb: name.replaceAll("_", " "),
      tool: classifyToolKind(name),
      ...(path ? { path } : { target: clipCloudStepText(arg, 80) }),
    };
    add(fold, step, "operation", { ...fold.call, inflight: true });
  },
  tool_result(fold, step) {
    const error = step.field("error");
    // A result without `ok` counts as a success; either an explicit false or an error text makes
    // it a failure.
    endCall(fold, step, step.payload.ok !== false && !error, error);
  },
  diff(fold, step) {
    const [path, unified] = [step.field("path"), step.field("unified", "diff")];
    if (path && unified) add(fold, step, "diff", { path, unified });
  },
  hook_blocked: (fold, step) =>
    addOutcome(fold, step, "A check blocked a change", step.field("hook"), { ok: false, icon: "lock" }),
  mcp_auth_error: (fold, step) =>
    addOutcome(fold, step, "A tool refused to authenticate", step.field("server"), {
      ok: false,
      icon: "lock",
    }),
  pushed: (fold, step) =>
    addOutcome(fold, step, "Pushed", step.field("branch") || "the branch", { ok: true, icon: "git-branch" }),
  canvas_created: (fold, step) =>
    addOutcome(fold, step, "Made a canvas", step.field("title", "kind"), { ok: true, icon: "layers" }),
  no_changes(fold, step) {
    // Told as words of the agent through a `token` event, where `complete` adds `agent_completed`.
    add(fold, step, "token", { text: step.field("summary") || "Finished without changing anything." });
    add(fold, step, "session_completed", {});
    fold.isOver = true;
  },
  finish: complete,
  complete,
  crashed: fail,
  failed: fail,
  malformed_reply: fail,
  repos_malformed: fail,
  setup_malformed: fail,
});

/**
 * Fixed labels for kinds without a handler or a remark. They stand alone: the step's own text
 * isn't added to them.
 */
const STATUS_LABELS = mapOf({
  no_git_credential: "This run has no Git credential, so a private repository cannot be cloned.",
  snapshot_restore_started: "Restoring the prepared machine",
  snapshot_restored: "Prepared machine ready",
  snapshot_captured: "Captured the prepared machine",
  setup_completed: "Setup complete",
  setup_skipped: "No setup to run",
  plan_start: "Reading the project",
  hooks_loaded: "Loaded hooks",
  memory_loaded: "Loaded memories",
  egress_restricted: "Network limited to the allowed hosts",
  video_recorded: "Recorded the run",
  budget_exhausted: "Stopped at the spending limit",
});

/** What else the user should know of a run, with the reason in the step's text. They stay in the conversation. */
const REMARKS = mapOf({
  not_closed_off: "This run isn't closed off",
  answered_by_auto: "Another model answers",
  no_pull_request: "Could not open a pull request",
  credentials_in_files: "Not pushed: it would show credentials",
  push_refused: "Not pushed",
  left_behind: "Changes were left where nothing is pushed from",
  kept_unpushed: "Kept, but not pushed yet",
  not_pushed: "Changed in a repository that isn't pushed",
  left_out: "Not pushed: what programs have made",
  submodules_missing: "Submodules that couldn't be fetched",
  not_recorded: "Could not record the result",
});

/** Kinds come from outside: "constructor" must not be found. */
function mapOf<T>(table: Record<string, T>): ReadonlyMap<string, T> {
  return new Map(Object.entries(table));
}

/**
 * Normalizes one step and hands it to the first that knows its kind: a handler, then a remark,
 * then the status line that takes anything else.
 */
function foldStep(fold: RunFold, given: CloudRunStep): void {
  const { kind, payload, text } = normalizeCloudStep(given);
  const field = (...names: string[]) => names.map((name) => valueToText(payload[name])).find(Boolean) ?? "";
  const step = { at: given.at || new Date().toISOString(), text, payload, field };
  const handle = HANDLERS.get(kind);
  if (handle) {
    handle(fold, step);
    return;
  }
  const remark = REMARKS.get(kind);
  if (remark) {
    addOutcome(fold, step, remark, text, { icon: "info" });
    return;
  }
  const detail = clipCloudStepText(text || field("output", "error"), 100);
  // An unknown kind is made readable: "disk_nearly_full" with the error "x" gives "disk nearly
  // full — x". Without detail, the dash is left out too.
  const label = STATUS_LABELS.get(kind) ?? kind.replaceAll("_", " ") + (detail && ` — ${detail}`);
  add(fold, step, "status", { label });
}

function add<T extends SessionEventType>(
  { runId, events }: RunFold,
  { at }: Step,
  type: T,
  fields: Partial<SessionEventFields<T>> & { id?: string },
): void {
  // The id is the event's position, so reading the same steps anew gives the same ids. `fields` is
  // spread last, which lets terminal events put their shared id in its place.
  const id = `cloud-${runId}-${events.length}`;
  events.push({ id, session_id: runId, agent_id: null, at, type, ...fields } as unknown as SessionEvent);
}

/**
 * A finished operation without a call before it. `outcome` comes last and may override the
 * defaults; remarks leave `ok` out and so claim neither success nor failure.
 */
function addOutcome(fold: RunFold, step: Step, verb: string, target: string, outcome: Operation): void {
  add(fold, step, "operation", { verb, tool: "other", target, inflight: false, ...outcome });
}

function beginTurn(fold: RunFold, step: Step): void {
  // Without words no turn begins, and a run that is over stays so.
  if (!step.text) return;
  // A new array, not a push: the copied fold in `createRunReader` still shares this list with the
  // one it answered before.
  fold.followUps = [...fold.followUps, step.text];
  fold.turnStartedAt = step.at;
  fold.isOver = false;
  add(fold, step, "session_started", { goal: step.text });
}

function addWords(fold: RunFold, step: Step): void {
  const text = step.text || step.field("text", "content");
  if (text) add(fold, step, "token", { text });
}

/**
 * A start without a command opens nothing; the result then opens the terminal itself.
 */
function beginSetup(fold: RunFold, step: Step): void {
  if (step.field("command")) openTerminal(fold, step);
}

function openTerminal(fold: RunFold, step: Step): string {
  // Taken before the opening event is added, which makes it that event's position. As each
  // terminal adds at least this one event, no two get the same id.
  const id = `cloud-term-${fold.events.length}`;
  fold.terminal = id;
  add(fold, step, "terminal", { id, command: step.field("command") });
  return id;
}

/**
 * Adds the closing event of the open call, if there is one, and forgets the call, so that a second
 * result can't close it twice.
 */
function endCall(fold: RunFold, step: Step, ok: boolean, error = ""): void {
  if (!fold.call) return;
  // An empty error spreads to nothing, which leaves the call's own target in place.
  const target = error && { target: clipCloudStepText(error, 80) };
  add(fold, step, "operation", { ...fold.call, ...target, ok, inflight: false });
  fold.call = null;
}

function complete(fold: RunFold, step: Step): void {
  endCall(fold, step, true);
  add(fold, step, "agent_completed", { name: AGENT_NAME, summary: step.field("summary") || "Done." });
  add(fold, step, "session_completed", {});
  fold.isOver = true;
}

/**
 * Closes an open call as failed before telling the failure, then marks the turn as over so that a
 * follow-up begins a new one.
 */
function fail(fold: RunFold, step: Step): void {
  endCall(fold, step, false);
  const error = clipCloudStepText(step.field("error", "reason"), 800);
  add(fold, step, "agent_failed", {
    name: AGENT_NAME,
    error: error || "The run failed without saying why.",
  });
  fold.isOver = true;
}

export type ReadRunSteps = (
  steps: readonly CloudRunStep[],
) => Pick<RunFold, "events" | "followUps" | "turnStartedAt">;

/**
 * Made once for each run that is shown. It goes on where it stopped as long as the steps only grow, and
 * answers the same events again: the thread then draws only what is new.
 */
export function createRunReader(runId: string): ReadRunSteps {
  const start = (): RunFold => ({
    runId,
    events: [],
    followUps: [],
    turnStartedAt: null,
    hasTask: false,
    isOver: false,
    call: null,
    terminal: null,
  });
  let fold = start();
  let known: readonly CloudRunStep[] = [];
  return (steps) => {
    // Only the last known step is compared, and by identity: 5 steps after 3 go on if the third is
    // the same object, and then just the last 2 are read. Equal steps in new objects start the
    // fold over. At first both sides are undefined, so the empty fold goes on.
    const goesOn = steps.length >= known.length && steps[known.length - 1] === known.at(-1);
    if (!goesOn) fold = start();
    const added = goesOn ? steps.slice(known.length) : steps;
    known = steps;
    // With nothing added, the same fold is answered, its `events` array included.
    if (added.length > 0) {
      // The thread tells by the list whether anything has changed.
      fold = { ...fold, events: [...fold.events] };
      for (const step of added) foldStep(fold, step);
    }
    return fold;
  };
}

export const cloudStepsToEvents = (runId: string, steps: readonly CloudRunStep[]): SessionEvent[] =>
  createRunReader(runId)(steps).events;
