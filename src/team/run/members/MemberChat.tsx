/*
 * Shows the conversation with one team member and sends new messages to it. Messages, the
 * streaming state and errors come from useMemberChat, while the unsent text is a draft of its own.
 * Enter and the Send button both end in submit, which does nothing while an answer is streaming.
 * The view follows the newest message, and the field gets the focus back when an answer has ended.
 * The parent is told after each send that has resolved, because spending may have changed.
 */
import { type KeyboardEvent, useEffect, useRef } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { BackButton } from "../../../app/suite/BackButton.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import { OutsideText } from "../../../conversation/answer/OutsideText.tsx";
import type { TeamMember } from "../../../lib/agentTeam/records.ts";
import { nameSentDraft } from "../../../services/drafts.ts";
import { formatBudgetAmount } from "../figures.ts";
import { useMemberChat } from "./useMemberChat.ts";

interface MemberChatProps {
  member: TeamMember;
  onBack(): void;
  onTasks(): void;
  /** An answer may have cost something. */
  onAnswered(): void;
}

export function MemberChat({ member, onBack, onTasks, onAnswered }: MemberChatProps) {
  const { messages, isStreaming, error, send } = useMemberChat(member.id);
  // Contains the member's id, so that each conversation has a draft of its own. The same name is
  // used again on sending, to derive the name of the sent draft.
  const draft = `message to ${member.id}`;
  const [text, setText] = useDraft(draft, "");
  // An empty element after the last message, there only to be scrolled to. This happens with each
  // change of messages, so also while an answer grows.
  const end = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: follows what is written
  useEffect(() => void end.current?.scrollIntoView({ block: "end" }), [messages]);

  const field = useRef<HTMLTextAreaElement>(null);
  // The field could not keep the focus while it was disabled.
  useEffect(() => {
    // Runs on mount too, so the field has the focus when the chat opens, unless an answer is
    // already streaming.
    if (!isStreaming) field.current?.focus();
  }, [isStreaming]);

  // Clearing the text is left to the callback given to send, so a message that fails before that
  // is still in the draft. Meanwhile the field only looks empty: it shows nothing during
  // streaming, and the kept text reappears afterwards. The message goes out trimmed, but
  // nameSentDraft gets the text exactly as typed.
  const submit = async () => {
    // Needed although the button is disabled in the same cases, because Enter in the field gets
    // here without the button.
    if (!text.trim() || isStreaming) return;
    // Until an answer begins, nobody knows whether it has arrived.
    await send(text.trim(), nameSentDraft(draft, text), () => setText(""));
    // Waits for send to resolve; should send reject, the parent isn't told.
    onAnswered();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter is left to the text area, which starts a new line. Plain Enter sends, and
    // without preventDefault it would also put a line break into the text.
    if (event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    void submit();
  };
  return (
    <section className="run-chat" aria-label={member.name}>
      <header className="suite-bar">
        <BackButton to="Team" onClick={onBack} />
        <h3>{member.name}</h3>
        <Tag>
          {formatBudgetAmount(member.spent_this_month_usd)} of {formatBudgetAmount(member.monthly_budget_usd)}{" "}
          this month
        </Tag>
        {member.email && (
          <span className="selectable" data-tip="Email work to this address from your workspace account">
            {member.email}
          </span>
        )}
        <Button className="run-end" onClick={onTasks}>
          Tasks
        </Button>
      </header>
      <div className="run-messages">
        {messages?.length === 0 && (
          <EmptyState icon="message-square" title={`Give ${member.name} its first task`}>
            Describe the outcome you want; it will ask if it needs more.
          </EmptyState>
        )}
        {messages?.map(({ id, author, content }) => (
          <article key={id} className={`run-message is-${author} selectable`}>
            {author === "user" ? (
              content
            ) : content ? (
              <OutsideText text={content} streaming={isStreaming} />
            ) : (
              "…"
            )}
          </article>
        ))}
        <div ref={end} />
      </div>
      <SuiteError text={error} />
      <form
        className="run-composer"
        onSubmit={(event) => {
          // Stops the browser's own form submission, which would load a page and lose the chat's
          // state.
          event.preventDefault();
          void submit();
        }}
      >
        <TextArea
          ref={field}
          aria-label={`Message ${member.name}`}
          placeholder={`Message ${member.name}…`}
          rows={3}
          disabled={isStreaming}
          value={isStreaming ? "" : text}
          onChange={({ target }) => setText(target.value)}
          onKeyDown={onKeyDown}
        />
        <Button type="submit" variant="primary" disabled={isStreaming || !text.trim()}>
          Send
        </Button>
      </form>
    </section>
  );
}
