/*
 * Joins the text field, attachments, dictation, model choices and key handling of a thread's
 * composer, and takes what is written to the session. `submit` first offers the text to
 * `runOwnCommand`; a message is then held by `keepUntilSent` while `send` clears the field and
 * tries it as a memory command. What is left goes through `inTurn` to `deliver`, one at a time.
 * That expands and checks the text before it chooses between answering, queueing and sending. When
 * `deliver` throws, text and images return where the field has none of its own.
 */
import { type KeyboardEvent, type RefObject, useCallback, useRef, useState } from "react";
import {
  applySkillMode,
  findSkillCommand,
  findSlashCommand,
  getSkillMode,
  listSkillCommandNames,
  parseSkillInvocation,
  RULE_COMMANDS,
  setSkillMode,
} from "../../../agents/commands/index.ts";
import { checkMessage } from "../../../agents/hooks/checkPrompt.ts";
import { runMemoryCommand } from "../../../agents/rules/index.ts";
import { showError } from "../../../app/notices/notices.ts";
import { useLatest } from "../../../app/popup/dismiss.ts";
import { withKeyNames } from "../../../lib/keyNames.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { foldImagesIntoMessage } from "../../../services/controlPlane/index.ts";
import type { ImageAttachment } from "../../../services/images.ts";
import { loadSettings } from "../../../services/settings/appSettings.ts";
import { pathsToMentions } from "../../../services/workspace/index.ts";
import type { FollowUpComposerProps } from "../FollowUpComposer.tsx";
import { isSendKey } from "../input/sendKey.ts";
import { useAttachments } from "../input/useAttachments.ts";
import { useDictation } from "../input/useDictation.ts";
import { useDraftImages } from "../input/useDraftImages.ts";
import { useModelCatalog } from "../input/useModelCatalog.ts";
import { useModelChoices } from "../input/useModelChoices.ts";
import { usePromptInput } from "../input/usePromptInput.ts";
import { attachImages, expandCommand, IMAGES_ONLY_PROMPT, mentionedContext } from "../prepareMessage.ts";
import { runOwnCommand, threadCommands } from "./ownCommands.ts";
import { usePushToTalk } from "./usePushToTalk.ts";

const STILL_WORKING = "The agent is still working. Your message stays here until you send it again.";

/** As a message, the name of a command would cost a call and lead to nothing. */
function refuseOtherCommand(message: string): void {
  // The name must end at a blank or at the end of the text, so a path such as "/usr/bin" is no
  // command and may be sent.
  const name = /^\/([\w-]+)(?=\s|$)/.exec(message)?.[1];
  if (!name) return;
  const others = [{ name: "shell" }, ...RULE_COMMANDS];
  const command =
    findSlashCommand(name) ??
    findSkillCommand(name) ??
    others.find((other) => other.name === name.toLowerCase());
  if (command)
    throw new Error(`/${command.name} works in the field for a new agent (${withKeyNames("⌘N")}).`);
}

/** What the user writes to a session, and how it gets there. */
export function useFollowUp(props: FollowUpComposerProps, card: RefObject<HTMLElement | null>) {
  const { session } = props;
  const root = session.worktree || session.workspaceRoot || "";
  // For code that runs after an await or from a stable callback: it finds the props of the latest
  // render here, not those it was created with.
  const latest = useLatest(props);
  // The end of the line of messages. It is a ref, so a render neither resets it nor is caused by
  // it.
  const previous = useRef(Promise.resolve());
  const [notice, setNotice] = useState("");
  const [images, setImages] = useDraftImages(session.id);
  const attachments = useAttachments(card, { images, setImages, addPaths, report: setNotice });
  const input = usePromptInput({
    draftKey: session.id,
    historyKind: "followup",
    historyBeyond: "start and end",
    root: root || undefined,
    images: { list: images, set: setImages },
    commands: useCallback((sources) => threadCommands(latest.current, sources), [latest]),
  });
  // An arrow, since `submit` is a const declared further down and can't be read yet. A spoken send
  // never asks for "now", so it may be queued.
  const dictation = useDictation(input, setNotice, () => void submit(false));
  const pushToTalk = usePushToTalk(dictation);
  const models = useModelChoices(session);
  useModelCatalog(session.usage?.model);

  function addPaths(paths: string[]): void {
    // Paths go behind what is already there, with one blank between. An empty field gets no blank
    // in front, as `before &&` then gives "".
    const before = input.currentText().trimEnd();
    input.writeAndFocus(`${before && `${before} `}${pathsToMentions(paths)} `);
  }

  /** `now`: without waiting for the agent to be done. */
  const deliver = async (message: string, images: ImageAttachment[], now: boolean) => {
    const asked = applySkillMode(message, getSkillMode(session.id));
    const command = await expandCommand(asked, root);
    // Unchanged text means that nothing was expanded. The refusal looks at what the user typed,
    // not at the text to which the mode was applied.
    if (command === asked) refuseOtherCommand(message);
    const expanded = command + (await mentionedContext(command, root));
    // The check comes after the expansion, so it sees the mentioned context too. If it throws,
    // nothing below is reached and nothing is sent.
    await checkMessage(expanded, session);
    // The agent may have come to its end meanwhile.
    const { running, onAnswer, onQueue, onSend } = latest.current;
    // An answer goes before queueing and sending, whatever the settings say. It is a single text,
    // so the images have to be folded into it.
    if (onAnswer) return onAnswer(await foldImagesIntoMessage(expanded, images));
    const { queueMessages } = loadSettings();
    // While the agent runs, "off" hands the message back and any other value but "immediately"
    // queues it. With `now`, with an idle agent or without a queue it is sent at once.
    if (!now && running && onQueue && queueMessages !== "immediately") {
      if (queueMessages === "off") throw new Error(STILL_WORKING);
      onQueue(expanded, images);
      return;
    }
    // Images are made ready for the chosen model only here; a queued message takes them along as
    // they are.
    const ready = await attachImages(expanded, images, models.modelId);
    await onSend(ready.text, ready.images, ready.previews);
  };

  /** What a message mentions takes time to gather: the next one must not overtake it. */
  const inTurn = (send: () => Promise<void>) => {
    const turn = previous.current.then(send);
    // The next message waits for this one to settle, but not for it to succeed: a refusal
    // swallowed here doesn't block those behind it. The caller gets `turn` itself, which still
    // rejects.
    previous.current = turn.catch(() => {});
    return turn;
  };

  const submit = async (now: boolean) => {
    const text = input.currentText().trim();
    setNotice("");
    const check = (message: string) => checkMessage(message, session);
    if (runOwnCommand(text, { ...props, agentId: session.id, input, report: setNotice, check })) return;
    if (!text && images.length === 0) {
      const waiting = session.queued?.length ?? 0;
      // Sending a blank field while the agent runs steers the message queued last: with three
      // waiting, that is index 2.
      if (!now && props.running && waiting > 0) props.onSteerQueued(waiting - 1);
      return;
    }
    const message = text || IMAGES_ONLY_PROMPT;
    input.remember(message, images);
    // `attached` is empty because added files stand in the text as mentions. `send` catches what
    // `deliver` throws, so a refused message ends its time underway as well.
    await input.keepUntilSent({ text: message, images, attached: [] }, () => send(message, images, now));
  };

  const send = async (message: string, images: ImageAttachment[], now: boolean) => {
    input.clear();
    // null means that it was no memory command. A failed one becomes its error text, so it ends as
    // a notice too and isn't sent to the agent.
    const answer = await runMemoryCommand(message, root).catch(messageOf);
    if (answer !== null) return setNotice(answer);
    // Only now, so that a memory command leaves the images in the field.
    setImages([]);
    try {
      await inTurn(() => deliver(message, images, now));
    } catch (error) {
      // Nothing the user wrote is lost, nor what was written since.
      if (!input.currentText().trim()) input.write(message);
      // Decided apart from the text: if the user has written anew but added no images, the old
      // images still come back.
      setImages((present) => (present.length > 0 ? present : images));
      // The user may be elsewhere by now.
      if (card.current) setNotice(messageOf(error));
      else showError(error);
    }
  };

  /** "/skill …" makes the skill the chat's mode; the rest stays to be sent. */
  const takeSkillMode = (): boolean => {
    const typed = parseSkillInvocation(input.currentText().trim());
    // With false, ⌥Enter goes on as an ordinary send.
    if (!typed || !listSkillCommandNames().includes(typed.skill)) return false;
    setSkillMode(session.id, typed.skill);
    input.write(typed.rest);
    setNotice(`/${typed.skill} is now this chat's mode. It applies to every message until removed.`);
    return true;
  };

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // The order matters: push-to-talk and the field may claim a key, Enter included, before it can
    // count as sending.
    if (pushToTalk.takeKeyDown(event) || input.takeKey(event)) return;
    if (!isSendKey(event)) return;
    event.preventDefault();
    if (event.altKey && takeSkillMode()) return;
    const withCommand = event.metaKey || event.ctrlKey;
    const isBlank = !input.currentText().trim() && images.length === 0;
    // Without `onAllow`, or when it answers false, the key falls through to `submit`, which deals
    // with the blank field.
    if (withCommand && isBlank && latest.current.onAllow?.()) return;
    // Where it takes ⌘ to send at all, it can't mean "at once" as well.
    void submit(withCommand && !loadSettings().submitWithCmdEnter);
  };

  return {
    input,
    attachments,
    dictation,
    pushToTalk,
    models,
    notice,
    dismissNotice: () => setNotice(""),
    submit,
    onKeyDown,
    toggleDictation: () => {
      if (dictation.listening) dictation.stop();
      else dictation.start({ continuous: false });
      input.focusEnd();
    },
  };
}
