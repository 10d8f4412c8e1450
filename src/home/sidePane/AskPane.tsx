/*
 * Lets the user ask questions about the code: a scrolling conversation above a composer with
 * attachments, dictation and model choices. The draft's text and images are held by the composer
 * hooks, the messages by `useAsk`. Send button, send key and dictation all end in `submit`, which
 * either runs a memory command and shows its answer or passes text, images and choices on to
 * `ask`. Problems of the composer show above the field, while those of an answer show in its
 * message.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { memoryCommands } from "../../agents/commands/index.ts";
import { runMemoryCommand } from "../../agents/rules/index.ts";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { ModelPicker } from "../../app/controls/ModelPicker.tsx";
import { leaveFocus } from "../../app/lostFocus.ts";
import { AttachedImages } from "../../conversation/composer/AttachedImages.tsx";
import { ComposerNotice } from "../../conversation/composer/ComposerNotice.tsx";
import { ContextSizePicker, EffortPicker, MicrophoneButton } from "../../conversation/composer/choices.tsx";
import { isSendKey } from "../../conversation/composer/input/sendKey.ts";
import { useAttachments } from "../../conversation/composer/input/useAttachments.ts";
import { useDictation } from "../../conversation/composer/input/useDictation.ts";
import { useDraftImages } from "../../conversation/composer/input/useDraftImages.ts";
import { useModelChoices } from "../../conversation/composer/input/useModelChoices.ts";
import { usePromptInput } from "../../conversation/composer/input/usePromptInput.ts";
import { PromptField } from "../../conversation/composer/PromptField.tsx";
import type { SourceFile } from "../../lib/codeSymbols.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { refreshRepoId } from "../../services/git/repoId.ts";
import { contextSizeOptions, modelAcceptsImages } from "../../services/models/index.ts";
import { pathsToMentions } from "../../services/workspace/index.ts";
import { UsagePill } from "../usage/UsagePill.tsx";
import { AskMessageView } from "./AskMessageView.tsx";
import { useAsk } from "./useAsk.ts";
import "../../conversation/composer/composer.css";

/**
 * Shared by the text and the images of the draft, so that both are kept under the same key.
 */
const AGENT_PANEL_DRAFT_KEY = "__agent_panel__";

interface AskPaneProps {
  /** The editor's files, the shown one first. */
  openFiles(): Promise<SourceFile[]>;
}

/** Questions about the code, answered without an agent at work. */
export function AskPane({ openFiles }: AskPaneProps) {
  const card = useRef<HTMLDivElement>(null);
  const [images, setImages] = useDraftImages(AGENT_PANEL_DRAFT_KEY);
  const [problem, setProblem] = useState("");
  const chat = useAsk(openFiles);
  const models = useModelChoices();
  const input = usePromptInput({
    draftKey: AGENT_PANEL_DRAFT_KEY,
    historyKind: "composer",
    historyBeyond: "start and end",
    images: { list: images, set: setImages },
    commands: memoryCommands,
  });
  const attachments = useAttachments(card, {
    images,
    setImages,
    // Appends the mentions to what is written, with one space before and one after. With M for the
    // mentions, "see  " becomes "see M ", and an empty field becomes "M " because `trimStart`
    // takes the leading space away.
    addPaths: (paths) =>
      input.writeAndFocus(`${input.currentText().trimEnd()} ${pathsToMentions(paths)} `.trimStart()),
    report: setProblem,
  });
  // `submit` is declared further down; the arrow function reads it only when called, by which time
  // it exists.
  const dictation = useDictation(input, setProblem, () => void submit());
  // Each change to the conversation makes a new array, so even a single added piece of an answer
  // moves the view along.
  const end = useFollowedEnd(chat.messages);
  // Started on opening the pane because `buildAskContext` later reads only the cached id and
  // doesn't wait for it. A failure isn't reported.
  useEffect(() => void refreshRepoId().catch(() => {}), []);

  // Text and images are taken from the current draft, and the field is emptied before the first
  // wait, so the user can go on typing while a command runs.
  const submit = async () => {
    const text = input.currentText().trim();
    // The send key and dictation come here without passing the button, so its conditions have to
    // be checked again. An image alone is enough to send.
    if (chat.isStreaming || (!text && images.length === 0)) return;
    input.remember(text, images);
    input.clear();
    setProblem("");
    // A null lets the text go on as a question. A failed command turns into its message, so it is
    // shown as an answer and never sent to the model.
    const answer = await runMemoryCommand(text).catch(messageOf);
    if (answer !== null) return chat.tell(answer);
    // Reached only by questions. `images` still holds the list of this render, so `ask` below gets
    // the pictures although the draft is emptied here.
    setImages([]);
    // The last option counts as the largest. With three sizes, choosing the third turns `maxMode`
    // on and choosing the first doesn't; a single size is also the last one, so `hasChoice` keeps
    // it off there.
    const isLargest = contextSizeOptions(models.model).at(-1)?.id === models.contextChoice;
    const hasChoice = contextSizeOptions(models.model).length > 1;
    void chat.ask(text, images, { ...models, maxMode: isLargest && hasChoice });
  };
  const onKey = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // The input has the first claim on a key: one that it takes never sends, even if it is the
    // send key.
    if (input.takeKey(event) || !isSendKey(event)) return;
    event.preventDefault();
    void submit();
  };
  // Decides whether the Image button can be used and which tip it shows, so it follows the model
  // picker at once.
  const canSee = modelAcceptsImages(models.modelId);
  return (
    <div className="ask">
      <section
        ref={end}
        className="ask-stream"
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: scrolled by keyboard
        tabIndex={0}
      >
        {chat.messages.length === 0 && (
          <p className="ask-hint">
            Ask about your code. Add context with <code>@file</code>, <code>@folder:src</code>,{" "}
            <code>@docs:query</code>, <code>@codebase:query</code> or <code>@web</code>. Your active file and
            repo rules are included automatically.
          </p>
        )}
        {chat.messages.map((message) => (
          <AskMessageView
            key={message.id}
            message={message}
            streaming={chat.isStreaming && message === chat.messages.at(-1)}
          />
        ))}
        {chat.status && <p role="status">{chat.status}</p>}
        {chat.notice && <ComposerNotice onDismiss={chat.dismissNotice}>{chat.notice}</ComposerNotice>}
      </section>
      <div className="ask-composer composer-frame">
        {problem && <ComposerNotice onDismiss={() => setProblem("")}>{problem}</ComposerNotice>}
        <div ref={card} className="composer" {...attachments.dropTarget}>
          <AttachedImages {...attachments} />
          <PromptField
            input={input}
            label="Question"
            placeholder="Ask… / for commands, @ for files, folders, docs, the web"
            rows={3}
            suggestions="above"
            onPaste={attachments.onPaste}
            onKeyDown={onKey}
          />
          <div className="composer-controls">
            <IconButton
              icon="image"
              label="Image"
              tip={
                canSee
                  ? "Attach image — paste or drop screenshots too"
                  : `${models.model.label} doesn't support image input`
              }
              disabled={!canSee}
              onClick={attachments.pickImages}
            />
            <ModelPicker value={models.modelId} onChange={models.setModel} />
            <EffortPicker choices={models} onChange={models.setEffort} />
            <ContextSizePicker choices={models} fallback="200K" onChange={models.setContext} />
            <span className="composer-more composer-end">
              <MicrophoneButton
                dictation={dictation}
                onPress={() => (dictation.listening ? dictation.stop() : dictation.start())}
              />
              <UsagePill />
              {chat.isStreaming ? (
                <Button icon="square" onPointerDown={leaveFocus} onClick={chat.stop}>
                  Stop
                </Button>
              ) : (
                <Button
                  variant="primary"
                  icon="arrow-up"
                  disabled={!input.text.trim() && images.length === 0}
                  onPointerDown={leaveFocus}
                  onClick={() => void submit()}
                >
                  Send
                </Button>
              )}
            </span>
          </div>
        </div>
      </div>
    </div>
  );
}

/** Stays at the end of what grows, until the user scrolls away. */
function useFollowedEnd(content: unknown) {
  // Has to be attached to the element that scrolls, since its height and position are what is
  // measured.
  const scroller = useRef<HTMLElement>(null);
  // True from the start, so the first messages are followed before any scrolling. A ref, because a
  // change of it needs no new drawing.
  const isAtEnd = useRef(true);
  useEffect(() => {
    const element = scroller.current;
    const note = () => {
      // Less than 40 pixels from the end still counts as the end. With a height of 1000 and 400
      // visible, a position of 570 leaves 30 and goes on following; 500 leaves 100 and stays put.
      // This is noted on scrolling and not after new content, which would itself have widened the
      // distance.
      if (element) isAtEnd.current = element.scrollHeight - element.scrollTop - element.clientHeight < 40;
    };
    element?.addEventListener("scroll", note);
    return () => element?.removeEventListener("scroll", note);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever there is more
  useLayoutEffect(() => {
    // Runs after the new content is laid out but before it is painted, so the view doesn't visibly
    // lag behind. The full height is beyond the last position, and the browser stops at the end.
    if (isAtEnd.current) scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  }, [content]);
  return scroller;
}
