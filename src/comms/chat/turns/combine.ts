/** One answer made of those of all panes. */

import { messageOf } from "../../../lib/messageOf.ts";
import { chatModelLabel, streamChatReply } from "../../../services/localModels/index.ts";
import type { ChatPane, ChatRecord } from "../records/chatRecord.ts";
import { activeBranch } from "../records/messageTree.ts";
import { type ChatState, type ChatStore, type CombinedAnswer, selectedChat } from "../state/chatStore.ts";
import { buildCompareMessages, type CompareAnswer } from "./chatMessages.ts";

/** What a pane has to say at present; null while it has no good answer. */
function latestAnswer(pane: ChatPane): CompareAnswer | null {
  const node = pane.leaf === null ? undefined : pane.nodes[pane.leaf];
  if (node?.role !== "assistant" || !node.content || node.error) return null;
  const model = chatModelLabel(node.model || pane.model);
  return { label: node.personaName ? `${node.personaName} (${model})` : model, text: node.content };
}

export const comparableAnswers = ({ panes }: ChatRecord): CompareAnswer[] =>
  panes.map(latestAnswer).filter((answer) => answer !== null);

/** The model that judges: that of the first pane. */
export function judgeModel({ items }: ChatState, { panes }: ChatRecord): string {
  const [first] = panes;
  return items.find(({ id }) => id === first?.persona)?.data.model || first?.model || "";
}

export async function combineAnswers(store: ChatStore, model: string): Promise<void> {
  const chat = selectedChat(store.get());
  const answers = chat ? comparableAnswers(chat) : [];
  const [firstPane] = chat?.panes ?? [];
  if (!firstPane || answers.length < 2) return;
  const asked = activeBranch(firstPane).findLast(({ role }) => role === "user")?.content ?? "";
  let combined: CombinedAnswer = { model, text: "", busy: true };
  store.set({ combined });
  /** Answers false when the user has closed it, or has begun another. */
  const show = (fields: Partial<CombinedAnswer>): boolean => {
    if (store.get().combined !== combined) return false;
    combined = { ...combined, ...fields };
    store.set({ combined });
    return true;
  };
  try {
    const question = buildCompareMessages(asked, answers);
    for await (const piece of streamChatReply(model, question, undefined, {
      onServed: (served) => void show({ model: served }),
      onRetracted: () => void show({ text: "" }),
    })) {
      // Leaving the loop ends the request.
      if (!show({ text: combined.text + piece })) return;
    }
    show({ busy: false, ...(!combined.text.trim() && { error: "The model returned an empty answer." }) });
  } catch (error) {
    show({ busy: false, error: messageOf(error) });
  }
}
