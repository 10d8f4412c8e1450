/** The thread as one flat list: each entry is drawn by itself, and only near the screen. */
import type { StepEntry } from "../rows/stepGroups.ts";
import type { ThreadRow } from "../rows/types.ts";
import type { ThreadModel, ThreadTurn } from "../thread/threadModel.ts";

/**
 * These ids double as list keys, and holdsRow compares against them, so the builder and a search
 * have to agree on the form. findIdForRow(2, 5) gives "t2:row5".
 */
export const findIdForPrompt = (turn: number): string => `t${turn}:prompt`;
export const findIdForRow = (turn: number, row: number): string => `t${turn}:row${row}`;
export const findIdForAnswer = (turn: number): string => `t${turn}:answer`;
export const findIdForGroup = (turn: number, row: number): string => `t${turn}:group${row}`;

interface ItemBase {
  /** Find id, where the entry has one. */
  key: string;
  turnIndex: number;
  turn: ThreadTurn;
}
export type ThreadItem = ItemBase &
  (
    | { kind: "prompt" | "ready" | "answer" | "failure" }
    | { kind: "note"; text: string }
    | { kind: "row"; row: ThreadRow; active: boolean; superseded: boolean; repeat: number }
    | { kind: "group"; entries: StepEntry[] }
  );

const NO_EVENTS = "Waiting for the agent to start…";
const NO_EVENTS_YET = "Waiting for response…";
const NEVER_ANY = "No activity recorded for this prompt.";
const CUT_SHORT = "Stopped";

/**
 * A turn object that comes again gets the same item objects back. A turn therefore has to be
 * replaced when it changes, not altered in place, and has to keep its index, since the index is
 * baked into the keys.
 */
const itemsOfTurn = new WeakMap<ThreadTurn, ThreadItem[]>();

function buildTurnItems(turn: ThreadTurn, turnIndex: number): ThreadItem[] {
  const at = { turnIndex, turn };
  const items: ThreadItem[] = [{ ...at, kind: "prompt", key: findIdForPrompt(turnIndex) }];
  const { digest, steps, live } = turn;
  if (!digest) {
    // Without a digest the turn is its prompt and one note. The first turn of a live session waits
    // for the agent to start, a later one for a response.
    const text = !live ? NEVER_ANY : turnIndex === 0 ? NO_EVENTS : NO_EVENTS_YET;
    return [...items, { ...at, kind: "note", key: `t${turnIndex}:note`, text }];
  }
  for (const step of steps) {
    if (step.kind === "group") {
      // The group is named after its first row, so its key stays the same when steps are added at
      // its end.
      const first = step.entries[0]?.index ?? 0;
      items.push({ ...at, kind: "group", key: findIdForGroup(turnIndex, first), entries: step.entries });
      continue;
    }
    const { index, active, superseded, repeat } = step;
    // The index points into this digest's rows; the cast holds only while the steps were made from
    // the same digest.
    const row = digest.rows[index] as ThreadRow;
    const key = findIdForRow(turnIndex, index);
    items.push({ ...at, kind: "row", key, row, active, superseded, repeat });
  }
  if (digest.readyPath && !live) items.push({ ...at, kind: "ready", key: `t${turnIndex}:ready` });
  if (digest.final) items.push({ ...at, kind: "answer", key: findIdForAnswer(turnIndex) });
  if (digest.failed) items.push({ ...at, kind: "failure", key: `t${turnIndex}:failure` });
  // This key can't clash with the note above, because a turn without a digest has returned by
  // then.
  if (turn.cutShort) items.push({ ...at, kind: "note", key: `t${turnIndex}:note`, text: CUT_SHORT });
  return items;
}

export function threadItems({ turns }: ThreadModel): ThreadItem[] {
  const items: ThreadItem[] = [];
  for (const [index, turn] of turns.entries()) {
    const own = itemsOfTurn.get(turn) ?? buildTurnItems(turn, index);
    itemsOfTurn.set(turn, own);
    for (const item of own) items.push(item);
  }
  return items;
}

/** Whether the row with this find id is drawn by the entry. */
export function holdsRow(item: ThreadItem, findId: string | undefined): boolean {
  // An undefined id matches nothing. A group answers for the row ids of its entries, not for its
  // own key.
  if (item.kind !== "group") return item.key === findId;
  return item.entries.some(({ index }) => findIdForRow(item.turnIndex, index) === findId);
}

const LINE = 22;
/**
 * The added 1 gives an empty line its height. With 100 characters, a line break and nothing after
 * it, the lines take 2 and 1 rows, so 66 pixels.
 */
const textHeight = (text: string, lineLength = 80) =>
  text.split("\n").reduce((sum, line) => sum + Math.ceil((line.length + 1) / lineLength) * LINE, 0);

/** Pixels that an entry will take; a good guess keeps the scroll bar calm. */
export function estimateItemHeight(item: ThreadItem): number {
  switch (item.kind) {
    case "prompt":
      return 70 + textHeight(item.turn.prompt) + (item.turn.images.length > 0 ? 40 : 0);
    case "answer":
      return 40 + textHeight(item.turn.digest?.final ?? "");
    case "row":
      if (item.row.type === "text") return 10 + textHeight(item.row.text ?? "");
      // The terminal is tested first, or a terminal row with a card would count as 120.
      return item.row.type === "terminal" ? 80 : item.row.card ? 120 : 32;
    default:
      return 32;
  }
}
