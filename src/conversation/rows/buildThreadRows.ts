/** Events in, rows out. */
import { incrementalFold } from "../../agents/session/incremental.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { stripActionBlocks } from "./assistantText.ts";
import { startFold, type ThreadFold } from "./foldState.ts";
import { readyPathOf } from "./foldTools.ts";
import { shareRows } from "./rowList.ts";
import { foldEvent } from "./threadFold.ts";
import type { RequestCard, ThreadDigest, ThreadRow } from "./types.ts";

const WAITING_LABELS: Record<RequestCard["kind"], string> = {
  iterate: "Waiting for you to continue",
  confirm: "Waiting for your approval",
  question: "Waiting for your answer",
  elicit: "Waiting on your answer for ",
};

function isSettled(card: RequestCard): boolean {
  return card.kind === "question" ? card.answered : card.resolved !== undefined;
}

/** Requests inside a sub-agent's card don't count: nobody sees them in a closed one. */
function newestOpenRequest({ requests }: ThreadFold): RequestCard | undefined {
  return [...requests.values()]
    .filter((node) => !node.list.owner)
    .map(({ row }) => row.card as RequestCard)
    .findLast((card) => !isSettled(card));
}

function digestOf(fold: ThreadFold): ThreadDigest {
  const waiting = newestOpenRequest(fold);
  const server = waiting?.kind === "elicit" ? waiting.server : "";
  const readyPath = readyPathOf(fold);
  return {
    thinking: [...fold.thinking],
    rows: shareRows(fold.main.list),
    final: fold.summary || stripActionBlocks(fold.main.text),
    failed: fold.failed,
    liveLabel: waiting ? WAITING_LABELS[waiting.kind] + server : fold.liveLabel,
    ...(readyPath && { readyPath }),
    ...(fold.unclear.size > 0 && { unclear: [...fold.unclear] }),
    ...(waiting && { pendingCard: waiting }),
    ...(fold.openBrowserUrl && { openBrowserUrl: fold.openBrowserUrl }),
  };
}

/** `events` in the order of time. */
export function buildThreadRows(events: readonly SessionEvent[]): ThreadDigest {
  const fold = startFold();
  for (const event of events) foldEvent(fold, event);
  return digestOf(fold);
}

/** The same for a list that grows: costs only the new events, and rows that didn't change stay the same. */
const foldGrowing = incrementalFold(
  () => ({ fold: startFold(), digest: null as ThreadDigest | null }),
  (state, event) => {
    foldEvent(state.fold, event);
    state.digest = null;
  },
);
export function growThreadRows(events: readonly SessionEvent[]): ThreadDigest {
  const state = foldGrowing(events);
  state.digest ??= digestOf(state.fold);
  return state.digest;
}

/** Walks the rows in order, those of sub-agents behind their card. */
export function* allRows(rows: readonly ThreadRow[]): Generator<ThreadRow> {
  for (const row of rows) {
    yield row;
    if (row.card?.kind === "explore") yield* allRows(row.card.children);
  }
}
