/** Who answers a message, and how an answer comes into being. */

import { messageOf } from "../../../lib/messageOf.ts";
import { streamChatReply } from "../../../services/localModels/index.ts";
import type { LibraryItem } from "../library/client.ts";
import type { ChatNode, ChatRecord, KnowledgeHit } from "../records/chatRecord.ts";
import { activeBranch, appendChatNode, type NewChatNode, patchChatNode } from "../records/messageTree.ts";
import type { ChatState, ChatStore } from "../state/chatStore.ts";
import { buildChatMessages, personaSummary } from "./chatMessages.ts";

/**
 * Shown when the user stops before any text has come, so that the answer isn't blank.
 */
const STOPPED = "_Stopped._";

/**
 * The personas that answer in turn, in a chat with one pane only. Some may have been deleted from the library; with one left,
 * the pane's own persona answers.
 */
export function crewOf({ items }: Pick<ChatState, "items">, { panes, crew }: ChatRecord): LibraryItem[] {
  if (panes.length !== 1) return [];
  // Follows the order of `crew`, not that of the library, since this is the order in which they
  // speak.
  const members = crew.map((id) => items.find((item) => item.id === id)).filter((item) => item !== undefined);
  return members.length > 1 ? members : [];
}

/** Adds a message to a pane as it is now. Answers its id. */
export function addNode(store: ChatStore, chatId: string, paneId: string, node: NewChatNode): string {
  // Carried out of the callback, so `updatePane` has to run it before it returns. If it doesn't
  // run it, the id stays empty.
  let id = "";
  store.updatePane(chatId, paneId, (pane) => {
    const [next, added] = appendChatNode(pane, node);
    id = added;
    return next;
  });
  return id;
}

export const findChat = (store: ChatStore, id: string) => store.get().chats.find((chat) => chat.id === id);

/**
 * Runs the answers of one pane one after another below `nodeId`. The personas must wait for each
 * other, because each reads what the one before said.
 */
export async function answerPane(
  store: ChatStore,
  chatId: string,
  paneId: string,
  nodeId: string,
  sources: KnowledgeHit[],
): Promise<void> {
  const chat = findChat(store, chatId);
  if (!chat) return;
  const { items } = store.get();
  const ownPersona = chat.panes.find(({ id }) => id === paneId)?.persona;
  const crew = crewOf(store.get(), chat);
  // Without a crew there is one speaker, which may be undefined: then the pane's model answers
  // without a persona.
  const speakers = crew.length ? crew : [items.find(({ id }) => id === ownPersona)];
  let answered = nodeId;
  for (const persona of speakers) {
    // The next answer hangs below this one. A null leaves the earlier node as the parent.
    answered = (await streamChatAnswer(store, chatId, paneId, answered, persona, sources)) ?? answered;
  }
}

/** Answers the id of the new message; null when its place is gone. */
export async function streamChatAnswer(
  store: ChatStore,
  chatId: string,
  paneId: string,
  parent: string,
  persona: LibraryItem | undefined,
  sources: KnowledgeHit[],
): Promise<string | null> {
  const chat = findChat(store, chatId);
  const pane = chat?.panes.find(({ id }) => id === paneId);
  if (!chat || !pane) return null;
  // A persona's own model goes before that of the pane.
  const model = persona?.data.model || pane.model;
  // Built before the new node is added, so the empty answer isn't in it. Setting the leaf to
  // `parent` ends the branch at the message to answer, even if the pane shows another one.
  const messages = buildChatMessages(activeBranch({ ...pane, leaf: parent }), {
    persona: personaSummary(persona),
    limit: chat.contextLimit,
    sources,
    crew: crewOf(store.get(), chat).map(({ id, name, body }) => ({ id, name, body })),
  });
  const nodeId = addNode(store, chatId, paneId, {
    parent,
    role: "assistant",
    content: "",
    model,
    persona: persona?.id ?? null,
    ...(persona && { personaName: persona.name }),
    ...(sources.length > 0 && { sources }),
  });
  // Works on the pane as it is at that moment, not on the `pane` read above, so changes made while
  // the answer streams aren't overwritten.
  const patch = (fields: Partial<Pick<ChatNode, "content" | "error" | "model">>, soon?: "soon") =>
    store.updatePane(chatId, paneId, (current) => patchChatNode(current, nodeId, fields), soon);

  // The key names both pane and node, which keeps answers that run at the same time apart.
  await store.run(`${paneId}:${nodeId}`, async (signal) => {
    let text = "";
    let problem = "";
    try {
      // Also true of an empty list. Throwing inside the try puts the reason on the answer node
      // like any other failure.
      if (messages.every(({ role }) => role === "system")) {
        throw new Error("There is nothing to answer: the question is hidden from context.");
      }
      const listener = {
        // The model that served may differ from the one asked for, as when "auto" was asked for.
        onServed: (served: string) => patch({ model: served }),
        onRetracted: () => {
          // The local text has to be emptied too, or the next piece would be added to what was
          // withdrawn.
          text = "";
          patch({ content: text });
        },
      };
      for await (const piece of streamChatReply(model, messages, signal, listener)) {
        text += piece;
        patch({ content: text }, "soon");
      }
      if (!text.trim()) problem = "The model returned an empty answer.";
    } catch (error) {
      // Being stopped may land here as well, but the check for `aborted` below comes first, so it
      // isn't shown as an error. After a real failure the text that came stays beside the error.
      problem = messageOf(error);
    }
    // A stopped stream may end as if it were complete.
    if (signal.aborted) patch({ content: text || STOPPED });
    else if (problem) patch({ error: problem });
  });
  // Given back after a failure too, so the next persona continues below the failed answer.
  return nodeId;
}
