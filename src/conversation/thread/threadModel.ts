/** A session as a conversation: its prompts, and what the agent did for each. */
import { undoneLinesOf } from "../../agents/session/changedFiles.ts";
import { isBusy } from "../../agents/session/record.ts";
import { hasCompleted, promptsOf, wasStopped } from "../../agents/session/turns.ts";
import type { AgentSession } from "../../agents/types.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { shortList } from "../../lib/shortList.ts";
import { lacksImages, withoutImageText } from "../../services/controlPlane/index.ts";
import type { ImageThumbnail } from "../../services/images.ts";
import { type ChangedFile, changedFilesOfRows, mergeChangedFiles } from "../changes/changedFiles.ts";
import { growThreadRows } from "../rows/buildThreadRows.ts";
import { endRows } from "../rows/endedRows.ts";
import { buildStepGroups, type StepItem } from "../rows/stepGroups.ts";
import type { QuestionCard, RequestCard, ThreadDigest, TodosCard } from "../rows/types.ts";
import { createPromptTurns } from "./promptTurns.ts";

/** When a turn began and how long it took; NaN for a turn without events. */
export interface PromptTiming {
  start: number;
  ms: number;
}

export interface ThreadTurn {
  /** As the user wrote it, without what the agent is told about its images. */
  prompt: string;
  images: ImageThumbnail[];
  /** Images went along of which only a description is left: the queue holds words. */
  hasLostImages: boolean;
  /** null for a turn without events. */
  digest: ThreadDigest | null;
  steps: StepItem[];
  /** What asks for it once more. */
  retryPrompt: string;
  /** To be sent along with it: the agent never saw them. */
  retryImages: ImageThumbnail[];
  /** The agent works on it now. */
  live: boolean;
  /** Its user had it end early, and went on with another prompt. */
  cutShort: boolean;
  timing: PromptTiming;
  /** Events of all turns before. */
  eventCount: number;
}

export interface ThreadModel {
  turns: ThreadTurn[];
  running: boolean;
  /** The agents came to their end themselves. */
  completed: boolean;
  /** What the agent does now. */
  liveLabel: string;
  /** Without an answer of the user the agent can't go on. */
  request: RequestCard | undefined;
  /** Takes an answer, even when the agent that asked is gone. */
  question: QuestionCard | undefined;
  todos: TodosCard | undefined;
  /** A command that has not ended. */
  runningCommand: string;
  changedFiles: ChangedFile[];
  /** Names of others that changed meanwhile, in one text; "" without any. */
  unclear: string;
  openBrowserUrl: string | undefined;
}

const timingOf = (events: SessionEvent[]): PromptTiming => {
  const start = Date.parse(events[0]?.at ?? "");
  return { start, ms: Date.parse(events.at(-1)?.at ?? "") - start };
};

interface TurnFacts {
  events: SessionEvent[];
  live: boolean;
  /** The newest turn lost its agent, who may be found again. */
  lost: boolean;
  /** Others have come after it. */
  past: boolean;
  prompt: string;
  images: ImageThumbnail[] | null | undefined;
  eventCount: number;
}

/** Asked for each turn at each word of the newest one. */
const isSameTurn = (a: TurnFacts, b: TurnFacts) =>
  a.events === b.events &&
  a.live === b.live &&
  a.lost === b.lost &&
  a.past === b.past &&
  a.prompt === b.prompt &&
  a.images === b.images &&
  a.eventCount === b.eventCount;

function digestOf({ events, live, lost }: TurnFacts): ThreadDigest | null {
  if (events.length === 0) return null;
  const digest = growThreadRows(events);
  if (live) return digest;
  const rows = endRows(digest.rows, { completed: hasCompleted(events), hearsAnswers: lost });
  return rows === digest.rows ? digest : { ...digest, rows };
}

const RETRY = "Please try that again.";

/** A message that failed on its way is sent anew: the agent would take "that" for the one before. */
function retryOf({ events, prompt, images, eventCount }: TurnFacts) {
  const hasArrived = events.some(({ session_id }) => session_id);
  return {
    retryPrompt: eventCount > 0 && !hasArrived ? prompt : RETRY,
    retryImages: hasArrived && !lacksImages(prompt) ? [] : (images ?? []),
  };
}

function buildTurn(facts: TurnFacts): ThreadTurn {
  const { events, live, past, prompt, images, eventCount } = facts;
  const digest = digestOf(facts);
  const ownWords = withoutImageText(prompt);
  return {
    prompt: ownWords,
    images: images ?? [],
    hasLostImages: !images?.length && ownWords !== prompt,
    digest,
    steps: digest ? buildStepGroups(digest.rows, live) : [],
    ...retryOf(facts),
    live,
    cutShort: past && wasStopped(events),
    timing: timingOf(events),
    eventCount,
  };
}

function runningCommandOf({ digest }: ThreadTurn): string {
  const cards = digest?.rows.map((row) => row.card) ?? [];
  const open = cards.findLast((card) => card?.kind === "terminal" && !card.done);
  return open?.kind === "terminal" ? open.command : "";
}

function questionOf({ digest }: ThreadTurn, takesAnswers: boolean): QuestionCard | undefined {
  const card = digest?.pendingCard;
  return takesAnswers && card?.kind === "question" ? card : undefined;
}

function todosOf({ digest }: ThreadTurn): TodosCard | undefined {
  const card = digest?.rows.find((row) => row.type === "todos")?.card;
  return card?.kind === "todos" ? card : undefined;
}

function newestOf<T>(turns: ThreadTurn[], pick: (turn: ThreadTurn) => T | undefined): T | undefined {
  for (let i = turns.length - 1; i >= 0; i--) {
    const found = pick(turns[i] as ThreadTurn);
    if (found !== undefined) return found;
  }
  return undefined;
}

/** Gives the same list for as long as no file has changed: a card with buttons hangs on it. */
function createChangedFiles(): (turns: ThreadTurn[], events: readonly SessionEvent[]) => ChangedFile[] {
  let lists: ChangedFile[][] = [];
  let merged: ChangedFile[] = [];
  const isSame = (a: ChangedFile[], b: ChangedFile[] | undefined) =>
    a === b ||
    (a.length === b?.length &&
      a.every(({ path, add, del }, i) => path === b[i]?.path && add === b[i]?.add && del === b[i]?.del));
  return (turns, events) => {
    const undone = undoneLinesOf(events).map(([path, { add, del }]) => {
      return { path, add: -add, del: -del, isNew: false };
    });
    const next = [...turns.map(({ digest }) => (digest ? changedFilesOfRows(digest.rows) : [])), undone];
    if (next.length !== lists.length || !next.every((list, i) => isSame(list, lists[i])))
      merged = mergeChangedFiles(next);
    lists = next;
    return merged;
  };
}

/** Made once for each thread that is shown; finished turns are read once. */
export function createThreadModel(): (session: AgentSession) => ThreadModel {
  const eventsOfPrompts = createPromptTurns();
  const changedFilesOf = createChangedFiles();
  let known: { facts: TurnFacts; turn: ThreadTurn }[] = [];

  const turnOf = (facts: TurnFacts, index: number) => {
    const before = known[index];
    return before && isSameTurn(before.facts, facts) ? before : { facts, turn: buildTurn(facts) };
  };
  return (session) => {
    const running = isBusy(session);
    const lists = eventsOfPrompts(session);
    let eventCount = 0;
    known = promptsOf(session).map((prompt, index, prompts) => {
      const events = lists[index] ?? [];
      const isNewest = index === prompts.length - 1;
      const live = running && isNewest;
      const lost = isNewest && session.status === "failed";
      const past = !isNewest;
      const facts = { events, live, lost, past, prompt, images: session.promptImages?.[index], eventCount };
      eventCount += events.length;
      return turnOf(facts, index);
    });
    const turns = known.map(({ turn }) => turn);
    const last = turns.at(-1) as ThreadTurn;
    return {
      turns,
      running,
      completed: session.status === "completed" && hasCompleted(lists.at(-1) ?? []),
      liveLabel: last.digest?.liveLabel ?? "",
      request: running ? last.digest?.pendingCard : undefined,
      question: questionOf(last, running || session.status === "failed"),
      // A list from an earlier prompt would stand still while the agent does something else.
      todos: todosOf(last),
      runningCommand: running ? runningCommandOf(last) : "",
      changedFiles: changedFilesOf(turns, session.events),
      unclear: shortList([...new Set(turns.flatMap(({ digest }) => digest?.unclear ?? []))]),
      openBrowserUrl: newestOf(turns, ({ digest }) => digest?.openBrowserUrl),
    };
  };
}
