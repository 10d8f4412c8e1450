/*
 * Offers to compare the panes' answers and then shows the combined one in place of the button.
 * Both states hang on `combined` in the store: null shows the button, anything else the answer,
 * and closing sets it back to null. `combineAnswers` is given the store and is not awaited, so
 * progress and failure are read from there.
 */
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { MarkdownView } from "../../../conversation/answer/AnswerMarkdown.tsx";
import { chatModelLabel } from "../../../services/localModels/index.ts";
import type { ChatRecord } from "../records/chatRecord.ts";
import { isBusy } from "../state/chatStore.ts";
import { chatStore, useChat } from "../state/useChat.ts";
import { combineAnswers, comparableAnswers, judgeModel } from "../turns/combine.ts";
import { failureText } from "./failureText.ts";
import "./combinedAnswer.css";

export function CombinedAnswerArea({ chat }: { chat: ChatRecord }) {
  const combined = useChat((state) => state.combined);
  const busy = useChat(isBusy);
  const store = chatStore();
  // The button needs at least two comparable answers and no running one. The judging model is
  // picked at the click from the store's state at that time, not from this render.
  if (!combined) {
    return (
      <div className="chat-combine">
        <Button
          icon="git-merge"
          disabled={busy || comparableAnswers(chat).length < 2}
          data-tip="A model reads every pane's latest answer, notes where they differ and writes the best one"
          onClick={() => void combineAnswers(store, judgeModel(store.get(), chat))}
        >
          Compare and combine
        </Button>
      </div>
    );
  }
  // Text and error are shown independently, so a failure doesn't hide what had already arrived.
  // The waiting line appears only while both are empty.
  const { model, text, error } = combined;
  return (
    <section className="chat-combined" aria-label="Combined answer">
      <header className="chat-message-head">
        <strong>Combined answer</strong>
        <span className="chat-message-hint">{chatModelLabel(model)}</span>
        <IconButton icon="x" size={14} label="Close" onClick={() => store.set({ combined: null })} />
      </header>
      <div className="chat-combined-text" aria-live="polite">
        {text && <MarkdownView text={text} streaming={combined.busy} />}
        {error && (
          <p role="alert" className="chat-message-error">
            {failureText(error)}
          </p>
        )}
        {!text && !error && <p className="chat-message-wait">Comparing the answers…</p>}
      </div>
    </section>
  );
}
