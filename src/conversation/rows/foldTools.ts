/** What calls of tools, their diffs and their terminals change in the rows. */

import { countDiffLines, isNewFileDiff } from "../../app/diff/diffText.ts";
import type { SessionEventOf } from "../../lib/sessionEvents.ts";
import { appendTerminalChunk } from "../../lib/terminalChunks.ts";
import { addFileRow, findFileRow, hasWritten } from "./fileRows.ts";
import { addRow, cardRow, flush, type Speaker, type ThreadFold } from "./foldState.ts";
import { appendRow, editCard, editRow, type RowNode, removeRow } from "./rowList.ts";
import { pathOfArgs, presentToolCall, shortenPath } from "./toolCall.ts";
import { classifyToolName } from "./toolNames.ts";
import type { TerminalCard, ThreadRow } from "./types.ts";

const MAX_DETAIL = 240;

/** Several agents may use one tool at the same time. */
export const callKey = (agent: string | null, tool: string) => `${agent ?? ""}\0${tool}`;

/**
 * Leaves the node of the new row in `waitingCalls`, where foldResult finds it by the same agent
 * and tool. A path in the arguments also ties the row to its file, so that a later diff lands on
 * it.
 */
export function foldCall(
  fold: ThreadFold,
  { agent_id, tool, args }: SessionEventOf<"tool_call">,
  speaker: Speaker,
): void {
  const key = callKey(agent_id, tool);
  fold.latestArgs.set(key, args);
  const commandOf = (id: string) =>
    (fold.terminals.get(id)?.row.card as TerminalCard | undefined)?.command ?? "";
  const { row, liveLabel, url } = presentToolCall(tool, args, commandOf);
  const node = addRow(speaker, row);
  fold.liveLabel = liveLabel;
  if (url) fold.openBrowserUrl = url;
  // The newest goes to the end and foldResult takes from the front: after calls for a.ts and b.ts,
  // the first result settles a.ts.
  fold.waitingCalls.set(key, [...(fold.waitingCalls.get(key) ?? []), node]);
  const path = pathOfArgs(args);
  if (!path) return;
  if (row.kind === "create" || row.kind === "edit") addFileRow(speaker.files, path, node);
  // Only a candidate for readyPathOf, as the call has no result yet.
  if (row.kind === "create") fold.created.push({ path, node });
}

export function foldResult(
  fold: ThreadFold,
  { agent_id, tool, ok, output, images }: SessionEventOf<"tool_result">,
  speaker: Speaker,
): void {
  const outcome = {
    ok,
    ...(images?.length && { images }),
    ...(!ok && { detail: (output ?? "").slice(0, MAX_DETAIL) }),
  };
  // Nothing waits when a result comes without its call; it then gets a row of its own below.
  const node = fold.waitingCalls.get(callKey(agent_id, tool))?.shift();
  if (node) {
    Object.assign(editRow(node), outcome, { inflight: false });
    return;
  }
  const { kind, verb } = classifyToolName(tool);
  const icon = ok ? "check" : "error";
  appendRow(speaker.list, { type: "action", kind, verb, icon, target: "", ...outcome });
}

/**
 * Adds the change to the row last registered for the file. Without one it makes a row and
 * registers it, so that the next diff of that file joins it.
 */
export function foldDiff(
  _fold: ThreadFold,
  { path, unified }: SessionEventOf<"diff">,
  speaker: Speaker,
): void {
  flush(speaker);
  const { add, del } = countDiffLines(unified);
  const node = findFileRow(speaker.files, path);
  if (!node) {
    const row: ThreadRow = {
      type: "diff",
      icon: "edit",
      verb: "Edited",
      target: shortenPath(path),
      path,
      add,
      del,
      unified,
    };
    addFileRow(speaker.files, path, appendRow(speaker.list, row));
    return;
  }
  // Only the first diff can turn a created file into an edited one. Once `unified` is set, later
  // diffs just add up: 1 added line and then 2 make 3.
  const row = editRow(node);
  // Tools that write a file are called the same way for a new one and for one that was there.
  if (row.kind === "create" && row.unified === undefined && !isNewFileDiff(unified))
    Object.assign(row, { kind: "edit", verb: "Edited", icon: "edit" });
  row.path ??= path;
  row.add = (row.add ?? 0) + add;
  row.del = (row.del ?? 0) + del;
  row.unified = row.unified === undefined ? unified : `${row.unified}\n${unified}`;
}

/** The newest call that runs this command and has no terminal yet. */
function findInflightRunRow({ list }: Speaker, command: string): RowNode | undefined {
  const wanted = command.trim();
  if (!wanted) return undefined;
  return list.nodes.findLast(
    ({ row }) => row.type === "action" && row.kind === "run" && row.inflight && row.target.trim() === wanted,
  );
}

function openTerminal(speaker: Speaker, id: string, command: string): RowNode {
  flush(speaker);
  const card: TerminalCard = { kind: "terminal", id, command, chunks: [], done: false };
  const call = findInflightRunRow(speaker, command);
  if (!call) return appendRow(speaker.list, cardRow(card));
  // The node keeps its place in the list and in `waitingCalls`, so the result of the call still
  // settles this row. With its `type` changed, a second terminal of the same command looks past
  // it.
  Object.assign(editRow(call), { type: "terminal", verb: "", target: "", card });
  return call;
}

export function foldTerminal(fold: ThreadFold, event: SessionEventOf<"terminal">, speaker: Speaker): void {
  const { id, command, chunk, stream = "stdout", exit_code, done } = event;
  const node = fold.terminals.get(id) ?? openTerminal(speaker, id, command ?? "");
  fold.terminals.set(id, node);
  const card = editCard(node, "terminal");
  if (!card) return;
  if (command && !card.command) {
    card.command = command;
    // The terminal began without a command and so has its own row; the call's row would show the
    // command twice. The removed node still waits in `waitingCalls` and takes up the result
    // without a new row.
    const call = findInflightRunRow(speaker, command);
    if (call) removeRow(call);
  }
  if (chunk) appendTerminalChunk(card.chunks, { text: chunk, stream });
  // An exit code of 0 has to be kept too.
  if (typeof exit_code === "number") card.exitCode = exit_code;
  if (done) card.done = true;
}

/** The first thing that the agent created. */
export function readyPathOf({ created }: ThreadFold): string | undefined {
  // Since the call, foldDiff may have turned the creation into an edit, or the write may have
  // failed; such entries are passed over.
  const first = created.find(({ node: { row } }) => row.kind === "create" && hasWritten(row));
  return first?.path;
}
