/** What the user is writing, for each conversation and thread: it never follows them into another one. */
import { createState } from "../../../lib/createState.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { getAccount } from "../../../services/account.ts";
import * as kept from "../../../services/drafts.ts";
import { fieldRest, noteWriting } from "../../../services/fieldRest.ts";
import { type SpacesFile, uploadChannelFile } from "../client.ts";
import type { Feed } from "./spacesState.ts";

export const MAX_MESSAGE_ATTACHMENTS = 10;

export interface OwnMessage {
  /** The service takes it once, also when its answer got lost. */
  id: string;
  text: string;
  files: readonly SpacesFile[];
}

export interface Draft {
  text: string;
  files: readonly SpacesFile[];
  isUploading: boolean;
  isSending: boolean;
  /** The message as which the text was sent before, with its id. */
  sent?: { id: string; content: string } | undefined;
  /** Have left the field, in their order. */
  leaving?: readonly OwnMessage[];
  /** Came back while the next one was being written; they follow it into the field. */
  returned?: readonly OwnMessage[];
}

const EMPTY: Draft = { text: "", files: [], isUploading: false, isSending: false };

const contentOf = ({ text, files }: Pick<OwnMessage, "text" | "files">) =>
  JSON.stringify([text, files.map(({ id }) => id)]);

/** The next message that came back stands in the field when that is free. */
function refill(draft: Draft): Draft {
  const [next, ...returned] = draft.returned ?? [];
  if (draft.text || draft.files.length > 0 || !next) return draft;
  const { id, text, files } = next;
  return { ...draft, text, files, sent: { id, content: contentOf(next) }, returned };
}

/** What was on its way comes before what was half written. */
function bringBack(draft: Draft): Draft {
  const { text, files, leaving = [], returned = [] } = draft;
  if (leaving.length === 0) return draft;
  const written = text || files.length > 0 ? [{ id: crypto.randomUUID(), text, files }] : [];
  return refill({
    ...draft,
    text: "",
    files: [],
    leaving: [],
    returned: [...leaving, ...written, ...returned],
  });
}

const drafts = createState<Record<string, Draft>>({});
/** From before the window was loaded anew; nothing is on its way any more. */
const earlier = new Map<string, Draft>();

function restore(key: string, by: string | undefined): Draft {
  const id = `${by} ${key}`;
  const draft =
    earlier.get(id) ?? bringBack({ ...EMPTY, ...kept.getDraft<Partial<Draft>>(`message in ${key}`, by) });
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
  const { text, files, sent, leaving = [], returned = [] } = draft;
  const isEmpty = !text && [files, leaving, returned].every(({ length }) => length === 0);
  kept.setDraft(`message in ${key}`, isEmpty ? undefined : { text, files, sent, leaving, returned }, by);
}

export function writeMessage(key: string, text: string): void {
  noteWriting(`message in ${key}`);
  changeDraft(key, { text });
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

/** The field is free at once; messages go out in their order, and come back when one fails. */
export async function sendDraft(
  key: string,
  send: (text: string, fileIds: string[], draftId: string) => Promise<void>,
): Promise<void> {
  const by = writer();
  const draft = getDraft(key, by);
  const { files, isSending, isUploading, sent, leaving = [] } = draft;
  const text = draft.text.trim();
  if (isUploading || (!text && files.length === 0)) return;
  const at = Date.now();
  const cameBack = sent?.content === contentOf({ text, files });
  const id = cameBack ? sent.id : crypto.randomUUID();
  const left = {
    ...draft,
    text: "",
    files: [],
    sent: undefined,
    leaving: [...leaving, { id, text, files }],
  };
  changeDraft(key, { ...(cameBack ? refill(left) : left), isSending: true }, by);
  if (isSending) return;
  // Whoever signs in next sends nothing of theirs.
  while (writer() === by) {
    const [next] = getDraft(key, by).leaving ?? [];
    if (!next) break;
    const fileIds = next.files.map((file) => file.id);
    // Whoever sends has said why it failed.
    const isSent = await send(next.text, fileIds, next.id).then(
      () => true,
      () => false,
    );
    if (!isSent) break;
    changeDraft(key, { leaving: getDraft(key, by).leaving?.filter((one) => one.id !== next.id) ?? [] }, by);
  }
  const now = getDraft(key, by);
  const returned = [...(now.leaving ?? []), ...(now.returned ?? [])];
  changeDraft(key, { isSending: false, leaving: [], returned }, by);
  // After one that has arrived, the next one may follow.
  await fieldRest(`message in ${key}`, now.leaving?.length ? at : undefined);
  changeDraft(key, refill(getDraft(key, by)), by);
}
