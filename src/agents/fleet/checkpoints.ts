/** Snapshots of the files before each prompt. */
import { createCheckpoint } from "../../services/git/checkpoints.ts";
import { promptsOf } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";

const isLocalFolder = (folder: string) => folder !== "" && !folder.startsWith("github://");

const TITLE_LENGTH = 60;

/** Names a moment by the prompt that came next. */
export function titleBefore(session: AgentSession, turn: number): string {
  const words = (promptsOf(session)[turn] ?? session.title).trim().replace(/\s+/g, " ");
  return `Before “${words.length > TITLE_LENGTH ? `${words.slice(0, TITLE_LENGTH)}…` : words}”`;
}

/** A ref that holds the files as they are, null when there is none. */
export async function checkpointTurn(
  session: AgentSession,
  folder: string,
  turn: number,
): Promise<string | null> {
  if (!isLocalFolder(folder)) return null;
  try {
    const id = `${session.id}-t${turn}-${Date.now()}`;
    return (await createCheckpoint(id, folder, titleBefore(session, turn)))?.ref ?? null;
  } catch {
    return null;
  }
}
