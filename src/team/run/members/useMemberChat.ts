import { useEffect, useRef, useState } from "react";
import type { MemberMessage } from "../../../lib/agentTeam/records.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { keepAsking } from "../../../services/controlPlane/keepAsking.ts";
import { listMemberMessages, streamAgentChat } from "../client.ts";

/** The conversation with one member. Closing the view stops an answer that is being written. */
export function useMemberChat(memberId: string) {
  const [messages, setMessages] = useState<readonly MemberMessage[] | null>(null);
  const [isStreaming, setStreaming] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const answer = useRef<AbortController | null>(null);
  useEffect(() => {
    const giveUp = keepAsking(
      () => listMemberMessages(memberId),
      // Somebody may have written before the earlier messages were there.
      (earlier) => setMessages((now) => [...earlier, ...(now ?? [])]),
      setError,
    );
    return () => {
      giveUp();
      answer.current?.abort();
    };
  }, [memberId]);

  /** `draft_id` is the same when a message is sent again. `onAnswer` runs when the answer begins. */
  const send = async (text: string, draft_id: string, onAnswer: () => void): Promise<void> => {
    const controller = new AbortController();
    answer.current = controller;
    setError(null);
    setStreaming(true);
    // The cloud's own messages have positive numbers.
    const id = -Date.now();
    const created_at = new Date().toISOString();
    const question: MemberMessage = { id, author: "user", content: text, created_at, draft_id };
    const reply: MemberMessage = { id: id - 1, author: "agent", content: "", created_at };
    const withoutIt = (now: readonly MemberMessage[] | null) =>
      now?.filter((one) => one.draft_id !== draft_id) ?? [];
    setMessages((now) => [...withoutIt(now), question, reply]);
    try {
      for await (const piece of streamAgentChat(memberId, text, draft_id, controller.signal)) {
        if (!reply.content) onAnswer();
        reply.content += piece;
        const { content } = reply;
        setMessages((now) => now?.map((one) => (one.id === reply.id ? { ...one, content } : one)) ?? null);
      }
    } catch (reason) {
      if (!controller.signal.aborted) setError(messageOf(reason));
    }
    // It stands in its field again.
    if (!reply.content) setMessages((now) => withoutIt(now).filter((one) => one.id !== reply.id));
    setStreaming(false);
  };
  return { messages, isStreaming, error, send };
}
