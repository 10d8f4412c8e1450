import { messageOf } from "../../../lib/messageOf.ts";
import { queryKnowledge } from "../library/client.ts";
import type { ChatRecord, KnowledgeHit } from "../records/chatRecord.ts";
import type { ChatStore } from "../state/chatStore.ts";

/** The passages for one turn, from the chat's own knowledge and that of the personas who answer. */
export async function gatherChatSources(
  store: ChatStore,
  chat: ChatRecord,
  query: string,
  personaIds: readonly (string | null)[],
): Promise<KnowledgeHit[]> {
  const { items } = store.get();
  const ofPersonas = items
    .filter(({ id }) => personaIds.includes(id))
    .flatMap(({ data }) => data.stacks ?? []);
  const stacks = [...new Set([...chat.stacks, ...ofPersonas])];
  if (stacks.length === 0) return [];
  try {
    return await queryKnowledge(stacks, query);
  } catch (error) {
    store.set({ notice: `Knowledge search failed: ${messageOf(error)}` });
    return [];
  }
}
