/** What the user is writing, for each conversation and thread: it never follows them into another one. */
import { createState } from "../../../lib/createState.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { getAccount } from "../../../services/account.ts";
import * as kept from "../../../services/drafts.ts";
import { type SpacesFile, uploadChannelFile } from "../client.ts";
import type { Feed } from "./spacesState.ts";

export const MAX_MESSAGE_ATTACHMENTS = 10;

export interface Draft {
  text: string;
  files: readonly SpacesFile[];
  isUploading: boolean;
  isSending: boolean;
  /** Of the message that is on its way, or was when its answer got lost: the service takes it once. */
  sent?: { id: string; content: string };
}

const EMPTY: Draft = { text: "", files: [], isUploading: false, isSending: false };

const drafts = createState<Record<string, Draft>>({});
/** From before the window was loaded anew; nothing is on its way any more. */
const earlier = new Map<string, Draft>();

function restore(key: string, by: string | undefined): Draft {
  const id = `${by} ${key}`;
  const draft = earlier.get(id) ?? { ...EMPTY, ...kept.getDraft<Partial<Draft>>(`message in ${key}`, by) };
  earlier.set(id, draft);
  return draft;
}

export const onDraftsChange = drafts.subscribe;
/** The next who signs in here reads the same channels. */
const writer = () => getAccount()?.email;
export const getDraft = (key: string, by = writer()): Draft =>
  drafts.get()[`${by} ${key}`] ?? restore(key, by);
export function changeDraft(key: string, change: Partial<Draft>, by = writer()): void {
  const draft = { ...getDraft(key, by), ...change };
  drafts.set(() => ({ [`${by} ${key}`]: draft }));
  const { text, files, sent } = draft;
  const isEmpty = !text && files.length === 0;
  kept.setDraft(`message in ${key}`, isEmpty ? undefined : { text, files, sent }, by);
}

/** One after another, as many as still fit; answers what went wrong. */
export async function attachFiles({ key, channelId }: Feed, chosen: readonly File[]): Promise<string> {
  const failures: string[] = [];
  // Somebody else may sign in meanwhile.
  const by = writer();
  changeDraft(key, { isUploading: true }, by);
  for (const file of chosen.slice(0, MAX_MESSAGE_ATTACHMENTS - getDraft(key, by).files.length)) {
    try {
      const uploaded = await uploadChannelFile(channelId, file);
      changeDraft(key, { files: [...getDraft(key, by).files, uploaded] }, by);
    } catch (error) {
      failures.push(`${file.name}: ${messageOf(error)}`);
    }
  }
  changeDraft(key, { isUploading: false }, by);
  return failures.join(" ");
}

/** What is written while the message is on its way belongs to the next one. */
export async function sendDraft(
  key: string,
  send: (text: string, fileIds: string[], draftId: string) => Promise<void>,
): Promise<void> {
  const by = writer();
  const { text, files, isSending, isUploading } = getDraft(key, by);
  const body = text.trim();
  if (isSending || isUploading || (!body && files.length === 0)) return;
  const fileIds = files.map(({ id }) => id);
  const content = JSON.stringify([body, fileIds]);
  const { sent } = getDraft(key, by);
  const id = sent?.content === content ? sent.id : crypto.randomUUID();
  changeDraft(key, { isSending: true, sent: { id, content } }, by);
  try {
    await send(body, fileIds, id);
    const now = getDraft(key, by);
    changeDraft(
      key,
      {
        text: now.text === text ? "" : now.text.slice(now.text.startsWith(text) ? text.length : 0),
        files: now.files.filter((file) => !files.includes(file)),
        sent: undefined,
      },
      by,
    );
  } catch {
    // Whoever sends has said why; the text stays.
  } finally {
    changeDraft(key, { isSending: false }, by);
  }
}
