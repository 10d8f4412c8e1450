/** Snapshots of the files before each prompt. */

import { clipLine } from "../../lib/format/clip.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { withoutImageText } from "../../services/controlPlane/index.ts";
import { type Checkpoint, createCheckpoint, leftOutText } from "../../services/git/checkpoints.ts";
import { mayUseSignIns } from "../../services/workspace/folderTrust.ts";
import { promptsOf } from "../session/turns.ts";
import type { SessionHead } from "../types.ts";

const isLocalFolder = (folder: string) => folder !== "" && !folder.startsWith("github://");

const TITLE_LENGTH = 60;

/** Names a moment by the prompt that came next. */
function titleBefore(session: SessionHead, turn: number): string {
  const prompt = withoutImageText(promptsOf(session)[turn] ?? session.title);
  return `Before “${clipLine(prompt, TITLE_LENGTH)}”`;
}

/** What the user was last told of a folder. */
const told = new Map<string, string>();

const lackOf = ({ leftOut }: Checkpoint): string =>
  leftOut ? `Not in the checkpoint: ${leftOutText(leftOut)}. Restoring it won't bring them back.` : "";

/** Tells it once; "" when nothing is new. */
function newsOf(text: string, folder: string): string {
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
  session: SessionHead,
  folder: string,
  turn: number,
): Promise<TurnCheckpoint> {
  const none = { ref: null, remark: "" };
  // In any other folder the user would be asked about sign-ins in the middle of a conversation.
  if (!isLocalFolder(folder) || !mayUseSignIns(folder)) return none;
  try {
    const id = `${session.id}-t${turn}-${Date.now()}`;
    const made = await createCheckpoint(id, folder, titleBefore(session, turn));
    return made ? { ref: made.ref, remark: newsOf(lackOf(made), folder) } : none;
  } catch (error) {
    return { ...none, remark: newsOf(`There is no checkpoint of this moment. ${messageOf(error)}`, folder) };
  }
}
