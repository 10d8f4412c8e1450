/** What the user can start in a chat. */
import { getAccount } from "../../../services/account.ts";
import { getDraft, setDraft } from "../../../services/drafts.ts";
import { getSelectedModelId } from "../../../services/models/index.ts";
import {
  type ChatRecord,
  type KnowledgeHit,
  NEW_CHAT_TITLE,
  newChat,
  titleFromText,
} from "../records/chatRecord.ts";
import { activeBranch, rewindToParent } from "../records/messageTree.ts";
import { type ChatStore, chatDraft, isBusy, selectedChat } from "../state/chatStore.ts";
import { addNode, answerPane, findChat, streamChatAnswer } from "./answers.ts";
import { gatherChatSources } from "./sources.ts";

/**
 * The default argument is evaluated on each call, so a chat started without one takes the model
 * selected at that moment. The new chat goes to the front of the list and becomes the selected
 * one, and the record is returned so that sendChatPrompt can go on with its id, panes and crew.
 */
export function startChat(store: ChatStore, started = newChat(getSelectedModelId())): ChatRecord {
  const chat = { ...started, writer: getAccount()?.email };
  // What was begun before there was a chat goes on in this one.
  if (!selectedChat(store.get())) {
    // Both draft steps come before the store is set, because afterwards selectedChat would find
    // the new chat. Copying has to precede clearing, or there would be nothing left to carry over.
    setDraft(chatDraft(chat.id), getDraft(chatDraft()));
    setDraft(chatDraft(), undefined);
  }
  store.set({ chats: [chat, ...store.get().chats], selectedId: chat.id, combined: null });
  return chat;
}

/** Sends the text to every pane of the selected chat. */
export async function sendChatPrompt(store: ChatStore, typed: string): Promise<void> {
  const content = typed.trim();
  if (!content || isBusy(store.get())) return;
  const chat = selectedChat(store.get());
  // Without a chat this clears the draft kept under no id, so startChat below carries nothing over
  // and the sent text doesn't turn up again in the new chat's box.
  setDraft(chatDraft(chat?.id), undefined);
  store.set({ notice: null, combined: null });
  const { id, panes, crew } = chat ?? startChat(store);
  store.updateChat(id, (chat) =>
    chat.title === NEW_CHAT_TITLE ? { ...chat, title: titleFromText(content) } : chat,
  );
  // The question stands there while the knowledge is searched.
  const questions = panes.map((pane) => ({
    pane: pane.id,
    node: addNode(store, id, pane.id, { role: "user", content }),
  }));
  // One search serves all panes: it covers the persona of each pane plus the crew, and every
  // answer gets the same hits. After a stop the questions stay in the chat unanswered.
  const sources = await searchForTurn(store, id, content, [...panes.map(({ persona }) => persona), ...crew]);
  if (sources)
    await Promise.all(questions.map(({ pane, node }) => answerPane(store, id, pane, node, sources)));
}

/** Sends a new version of a message of the user, in its pane only. */
export async function editAsBranch(
  store: ChatStore,
  paneId: string,
  nodeId: string,
  content: string,
): Promise<void> {
  const place = findPlace(store, paneId, nodeId);
  if (place?.node.role !== "user" || isBusy(store.get())) return;
  const { chat, pane, node } = place;
  // Moving the leaf back to the parent first makes the new text a sibling of the old message,
  // whose node isn't removed here.
  store.updatePane(chat.id, paneId, (current) => ({ ...current, leaf: node.parent }));
  const edited = addNode(store, chat.id, paneId, { role: "user", content, parent: node.parent });
  const sources = await searchForTurn(store, chat.id, content, [pane.persona, ...chat.crew]);
  if (sources) await answerPane(store, chat.id, paneId, edited, sources);
}

/** Answers the same question again; the old answer stays as the other version. */
export async function regenerateAnswer(store: ChatStore, paneId: string, nodeId: string): Promise<void> {
  const place = findPlace(store, paneId, nodeId);
  if (place?.node.role !== "assistant" || isBusy(store.get())) return;
  const { chat, pane, node } = place;
  const before = rewindToParent(pane, nodeId);
  // A null leaf means that nothing stands above the answer, so there is no question to answer
  // again.
  if (before.leaf === null) return;
  // The nearest user message up the branch serves as the search query.
  const question = activeBranch(before).findLast(({ role }) => role === "user")?.content ?? "";
  const sources = await searchForTurn(store, chat.id, question, [node.persona ?? null]);
  if (!sources) return;
  // If the persona is no longer among the items, this is undefined and the answer is streamed
  // without one.
  const persona = store.get().items.find(({ id }) => id === node.persona);
  await streamChatAnswer(store, chat.id, paneId, before.leaf, persona, sources);
}

/**
 * Looks in the selected chat only; an unknown pane or node gives null, which the callers' role
 * checks turn into an early return.
 */
function findPlace(store: ChatStore, paneId: string, nodeId: string) {
  const chat = selectedChat(store.get());
  const pane = chat?.panes.find(({ id }) => id === paneId);
  const node = pane?.nodes[nodeId];
  return chat && pane && node ? { chat, pane, node } : null;
}

/** The screen is busy meanwhile. null: the user stopped it. */
function searchForTurn(
  store: ChatStore,
  chatId: string,
  query: string,
  personaIds: (string | null)[],
): Promise<KnowledgeHit[] | null> {
  const chat = findChat(store, chatId);
  if (!chat) return Promise.resolve(null);
  return store.run(`${chatId}:search`, (signal) => {
    // gatherChatSources isn't handed the signal, so this promise is what ends the wait on a stop:
    // it wins the race with null, and hits that arrive later are dropped.
    const stopped = new Promise<null>((resolve) => signal.addEventListener("abort", () => resolve(null)));
    return Promise.race([gatherChatSources(store, chat, query, personaIds), stopped]);
  });
}
