/** Snapshots of the files before each prompt. */

import { clipLine } from "../../lib/format/clip.ts";
import { formatByteSize } from "../../lib/format/size.ts";
import { type Checkpoint, createCheckpoint } from "../../services/git/checkpoints.ts";
import { promptsOf } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";

const isLocalFolder = (folder: string) => folder !== "" && !folder.startsWith("github://");

const TITLE_LENGTH = 60;

/** Names a moment by the prompt that came next. */
function titleBefore(session: AgentSession, turn: number): string {
  return `Before “${clipLine(promptsOf(session)[turn] ?? session.title, TITLE_LENGTH)}”`;
}

/** What the user was last told of a folder. */
const told = new Map<string, string>();

/** Tells once what a checkpoint lacks; "" when nothing is new. */
function newsOf({ leftOut }: Checkpoint, folder: string): string {
  const { files = 0, bytes = 0 } = leftOut ?? {};
  const size = bytes > 0 ? `, ${formatByteSize(bytes)}` : "";
  const what = files === 1 ? "1 new file" : `${files.toLocaleString("en")} new files`;
  const text =
    files > 0 ? `Too much for a checkpoint: ${what}${size}. Restoring it won't bring them back.` : "";
  if (told.get(folder) === text) return "";
  told.set(folder, text);
  return text;
}

interface TurnCheckpoint {
  /** Holds the files as they are; null when there is none. */
  ref: string | null;
  /** For the thread; "" for nothing. */
  remark: string;
}

export async function checkpointTurn(
  session: AgentSession,
  folder: string,
  turn: number,
): Promise<TurnCheckpoint> {
  const none = { ref: null, remark: "" };
  if (!isLocalFolder(folder)) return none;
  try {
    const id = `${session.id}-t${turn}-${Date.now()}`;
    const made = await createCheckpoint(id, folder, titleBefore(session, turn));
    return made ? { ref: made.ref, remark: newsOf(made, folder) } : none;
  } catch {
    return none;
  }
}
