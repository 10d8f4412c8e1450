/*
 * Takes the user's message for the selected chat and sends it to the turns code, or stops the
 * answers while the chat is busy. The text lives in a named draft and not in the component, so it
 * outlasts a remount. A leading slash turns the field into a search of the library's prompts; a
 * chosen prompt goes straight into the field, or first through a form when it has fields to fill
 * in.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { leaveFocus } from "../../../app/lostFocus.ts";
import { moveFocusByKey } from "../../../app/popup/listKeys.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { isSendKey } from "../../../conversation/composer/input/sendKey.ts";
import { useAddedText } from "../../../conversation/composer/input/useAddedText.ts";
import { templateFields } from "../../../lib/promptTemplate.ts";
import type { LibraryItem } from "../library/client.ts";
import { isBusy } from "../state/chatStore.ts";
import { chatStore, useChat } from "../state/useChat.ts";
import { sendChatPrompt } from "../turns/turns.ts";
import { PromptMenu } from "./PromptMenu.tsx";
import { PromptTemplateForm } from "./PromptTemplateForm.tsx";
import "./chatComposer.css";

interface Props {
  /** Names what is being written; also the key. */
  draft: string;
  paneCount: number;
  hasCrew: boolean;
}

export function ChatComposer({ draft, paneCount, hasCrew }: Props) {
  const [text, setText] = useDraft(draft, "");
  const busy = useChat(isBusy);
  const [template, setTemplate] = useState<LibraryItem | null>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const prompts = useRef<HTMLDivElement>(null);
  const store = chatStore();
  // Only a single line that starts with a slash counts. "/sum" opens the menu with the query
  // "sum"; " /sum", or a slash text with a second line, is an ordinary message.
  const isChoosing = /^\/[^\n]*$/.test(text);
  // Shared by the send key and the button, so both refuse blank text, a prompt search and a busy
  // chat.
  const canSend = !busy && !isChoosing && text.trim() !== "";

  // The page keys the composer by its draft, so this also runs when another chat is opened.
  useEffect(() => field.current?.focus({ preventScroll: true }), []);
  const write = (next: string) => {
    setText(next);
    field.current?.focus();
  };
  useAddedText(field, () => text, write, "");
  const choose = (prompt: LibraryItem) => {
    // With fields, the field is emptied, which closes the menu, and the form takes over. Without
    // any, a form still open is closed and the prompt's body replaces the slash text.
    const hasFields = templateFields(prompt.body).length > 0;
    setTemplate(hasFields ? prompt : null);
    if (hasFields) setText("");
    else write(prompt.body);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (isChoosing) {
      if (event.key === "ArrowUp" || event.key === "ArrowDown") moveFocusByKey(event, prompts.current);
    } else if (isSendKey(event)) {
      // Before the check of canSend, so the send key adds no line break even when nothing can be
      // sent.
      event.preventDefault();
      if (canSend) void sendChatPrompt(store, text);
    }
  };
  return (
    <div className="chat-composer-area">
      {template && (
        <PromptTemplateForm
          key={template.id}
          prompt={template}
          onInsert={(filled) => {
            // Closes the form first; the filled text then replaces whatever the field holds, and
            // can be edited before it is sent.
            setTemplate(null);
            write(filled);
          }}
          onCancel={() => setTemplate(null)}
        />
      )}
      {isChoosing && <PromptMenu ref={prompts} query={text.slice(1)} onChoose={choose} />}
      <div className="chat-composer">
        <textarea
          ref={field}
          className="chat-input"
          rows={2}
          aria-label="Message"
          placeholder={placeholderFor(paneCount, hasCrew)}
          value={text}
          onChange={({ target }) => setText(target.value)}
          onKeyDown={onKeyDown}
        />
        {busy ? (
          <Button icon="square" onPointerDown={leaveFocus} onClick={store.stop}>
            Stop
          </Button>
        ) : (
          <Button
            variant="primary"
            icon="arrow-up"
            disabled={!canSend}
            onPointerDown={leaveFocus}
            onClick={() => void sendChatPrompt(store, text)}
          >
            Send
          </Button>
        )}
      </div>
    </div>
  );
}

function placeholderFor(paneCount: number, hasCrew: boolean): string {
  // Several panes win over a crew: with 3 panes it reads "Ask all 3 panes…", whether or not there
  // is a crew.
  if (paneCount > 1) return `Ask all ${paneCount} panes… ( / for prompts )`;
  return hasCrew ? "Ask the crew… ( / for prompts )" : "Message… ( / for prompts )";
}
