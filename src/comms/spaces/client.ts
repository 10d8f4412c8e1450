/** The conversations of the workspace, which the cloud keeps. */
import type {
  NewChannel,
  SlackImportJob,
  SpacesChannel,
  SpacesChannelList,
  SpacesFile,
  SpacesMessage,
  SpacesSearch,
  SpacesUpdates,
  SpacesUpdatesCursor,
} from "../../lib/spaces/records.ts";
import { moduleRequest, queryString } from "../../services/controlPlane/client.ts";
import { describeFile, type UploadTicket, uploadToTicket } from "../../services/controlPlane/files.ts";

export type {
  NewChannel,
  SlackImportJob,
  SpacesChannel,
  SpacesFile,
  SpacesMessage,
  SpacesUpdates,
  SpacesUpdatesCursor,
};

/**
 * The functions below pass paths relative to this prefix, and the wording for a 401 or 404 is set
 * here once instead of at each caller.
 */
export const spacesRequest = moduleRequest("/v1/spaces", {
  always: { 401: "Sign in again to use Spaces.", 404: "That conversation isn't available to you." },
});
/**
 * Channel and file ids go through this before they enter a path, so an id such as "a/b" becomes
 * "a%2Fb" and stays one segment. Message ids are numbers and are put in as they are.
 */
const part = encodeURIComponent;
/**
 * T falls back to void, for calls such as joinChannel whose answer nobody reads.
 */
const post = <T = void>(path: string, body?: unknown) => spacesRequest<T>(path, { method: "POST", body });

export const loadChannelList = () => spacesRequest<SpacesChannelList>("/channels");
export const listSpacesChannels = async (): Promise<SpacesChannel[]> => (await loadChannelList()).channels;

/**
 * The defaults cover fields that are left out or undefined, so the body carries a topic and a
 * member list either way. A null would pass through unchanged.
 */
export const createChannel = ({ topic = "", member_ids = [], ...channel }: NewChannel) =>
  post<SpacesChannel>("/channels", { ...channel, topic, member_ids });
export const joinChannel = (id: string) => post(`/channels/${part(id)}/join`);
export const openDirectMessage = (user_ids: string[]) => post<{ id: string }>("/dms", { user_ids });
export const markChannelRead = (id: string, last_id: number) =>
  post(`/channels/${part(id)}/read`, { last_id });

interface PageOptions {
  thread_id?: number;
  /** For the page before this message. */
  before_id?: number;
}

const listAt = async (path: string) => (await spacesRequest<{ messages: SpacesMessage[] }>(path)).messages;

export const listChannelMessages = (id: string, options: PageOptions = {}): Promise<SpacesMessage[]> =>
  listAt(`/channels/${part(id)}/messages${queryString({ ...options })}`);
export const listPinnedMessages = (id: string) => listAt(`/channels/${part(id)}/pins`);
/**
 * The cut comes before the encoding: 200 counts characters as typed, and no percent escape is
 * split in two.
 */
export const searchSpacesMessages = (text: string) =>
  spacesRequest<SpacesSearch>(`/search?q=${part(text.slice(0, 200))}`);

/**
 * The draft_id ties the stored message to the user's own copy. MessageList hides the "Sending…"
 * copy whose id equals the draft_id of a message in the feed.
 */
export const postChannelMessage = (
  id: string,
  body: string,
  thread_root_id: number | null = null,
  file_ids: string[] = [],
  draft_id?: string,
) => post<SpacesMessage>(`/channels/${part(id)}/messages`, { body, thread_root_id, file_ids, draft_id });
export const deleteSpacesMessage = (id: number) => spacesRequest(`/messages/${id}`, { method: "DELETE" });
export const restoreSpacesMessage = (id: number) => post<SpacesMessage>(`/messages/${id}/restore`);
/**
 * The caller names the state it wants rather than asking for a flip; SpacesMessageRow passes !mine
 * for a reaction that is already there.
 */
export const toggleReaction = (id: number, emoji: string, on: boolean) =>
  post<SpacesMessage>(`/messages/${id}/reactions?on=${on}`, { emoji });
export const setMessagePinned = (id: number, pinned: boolean) =>
  post<SpacesMessage>(`/messages/${id}/pin`, { pinned });

/**
 * The ticket has to come first, because the upload is made with it. The closing call is handed
 * over as a callback, since it needs the file id that uploadToTicket supplies.
 */
export async function uploadChannelFile(id: string, file: File): Promise<SpacesFile> {
  const ticket = await post<UploadTicket>(`/channels/${part(id)}/files`, describeFile(file));
  return uploadToTicket(ticket, file, (fileId) => post<SpacesFile>(`/files/${part(fileId)}/complete`));
}
export const getSpacesFileUrl = async (id: string) =>
  (await spacesRequest<{ url: string }>(`/files/${part(id)}/download`)).url;

export const getSpacesUpdatesCursor = () => spacesRequest<SpacesUpdatesCursor>("/updates");
/**
 * Both positions of the cursor are sent, one for messages and one for changes: { latest_id: 40,
 * changes_latest: 7 } asks for after_id=40&changes_after=7. Without the query, the same path gives
 * the cursor to start from.
 */
export const pollSpacesUpdates = ({ latest_id, changes_latest }: SpacesUpdatesCursor) =>
  spacesRequest<SpacesUpdates>(`/updates?poll=1&after_id=${latest_id}&changes_after=${changes_latest}`);
export const requestLiveTicket = () => post<{ url: string }>("/live/ticket");

export const startSlackImport = (file_id: string) => post<SlackImportJob>("/imports", { file_id });
export const listSlackImports = async () =>
  (await spacesRequest<{ imports: SlackImportJob[] }>("/imports")).imports;
