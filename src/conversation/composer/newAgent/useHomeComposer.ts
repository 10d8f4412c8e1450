/*
 * Holds the state of the composer for new agents and turns keys into changes or a submission.
 * Text, images, attached paths and launch choices are kept as drafts, so they outlast the
 * component. On sending, the message is captured first and then handed to submitPrompt with the
 * state and props; if that throws, the message is put back and the error shown as a notice. The
 * captured copy matters because submitPrompt empties the composer on its way.
 */
import { type KeyboardEvent, type RefObject, useEffect, useState } from "react";
import { newAgentCommands } from "../../../agents/commands/index.ts";
import { AGENT_MODE_IDS, listCustomModes } from "../../../agents/modes/index.ts";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import type { PermissionLevel } from "../../../lib/orchestratorApi.ts";
import { trackEvent } from "../../../services/controlPlane/index.ts";
import { getDraft, setDraft } from "../../../services/drafts.ts";
import { toRootRelative } from "../../../services/workspace/index.ts";
import type { HomeComposerProps } from "../HomeComposer.tsx";
import { isSendKey } from "../input/sendKey.ts";
import { filesOf, type Message } from "../input/underway.ts";
import { useAttachments } from "../input/useAttachments.ts";
import { useDictation } from "../input/useDictation.ts";
import { useDraftImages } from "../input/useDraftImages.ts";
import { useModelCatalog } from "../input/useModelCatalog.ts";
import { useModelChoices } from "../input/useModelChoices.ts";
import { usePromptInput } from "../input/usePromptInput.ts";
import { loadComposerPermission, saveComposerPermission } from "../permission.ts";
import { submitPrompt } from "./submitPrompt.ts";

const NEW_AGENT_DRAFT_KEY = "__new_agent__";

interface LaunchChoices {
  mode: string;
  permission: PermissionLevel;
  isolated: boolean;
  attached: string[];
  extraRoots: string[];
  compareWith: string[];
}
interface Feedback {
  notice: string;
  info: { title: string; body: string } | null;
}

/** State of which a part can be set. */
function useParts<T extends object>(initial: () => T): T & { set(changes: Partial<T>): void } {
  // Merges into the newest state and not into that of the render, so two sets in one event both
  // hold.
  const [parts, setParts] = useState(initial);
  return { ...parts, set: (changes) => setParts((current) => ({ ...current, ...changes })) };
}

/**
 * A key of its own, beside the text's draft.
 */
const CHOICES_DRAFT_KEY = `${NEW_AGENT_DRAFT_KEY} choices`;

/**
 * How the agent is to work stays with what the user has begun to write: a goal that was written for a plan must not
 * come back as one that changes files.
 */
function useLaunchChoices(hasBegun: boolean) {
  // The initial value is built once, on the first render, so hasBegun counts only then. Without a
  // begun message the mode is "build", whatever the draft says. Permission stands last and comes
  // from its own store, so a draft can't raise or lower it.
  const choices = useParts<Omit<LaunchChoices, "attached">>(() => ({
    mode: "build",
    isolated: false,
    extraRoots: [],
    compareWith: [],
    ...(hasBegun && getDraft<Partial<LaunchChoices>>(CHOICES_DRAFT_KEY)),
    permission: loadComposerPermission(),
  }));
  const { mode, isolated, extraRoots, compareWith } = choices;
  // Also runs after the first render, so an empty composer replaces the choices of an earlier text
  // with the defaults.
  useEffect(
    () => setDraft(CHOICES_DRAFT_KEY, { mode, isolated, extraRoots, compareWith }),
    [mode, isolated, extraRoots, compareWith],
  );
  return choices;
}

const track = (
  name: string,
  target: string,
  fields: { value?: number; props?: Record<string, unknown> } = {},
) => trackEvent(name, { category: "composer", target, ...fields });

export type HomeComposerState = ReturnType<typeof useHomeComposer>;

export function useHomeComposer(props: HomeComposerProps, card: RefObject<HTMLElement | null>) {
  const feedback = useParts<Feedback>(() => ({ notice: "", info: null }));
  const report = (notice: string) => feedback.set({ notice });
  const [images, setImages] = useDraftImages(NEW_AGENT_DRAFT_KEY);
  const attachments = useAttachments(card, { images, setImages, addPaths: attach, report });
  const input = usePromptInput({
    draftKey: NEW_AGENT_DRAFT_KEY,
    historyKind: "composer",
    historyBeyond: "first and last line",
    images: { list: images, set: setImages },
    commands: newAgentCommands,
  });
  // Images alone count as a begun message, too.
  const chosen = useLaunchChoices(input.text !== "" || images.length > 0);
  // What the message is about stays with its text.
  const [attached, setAttached] = useDraft<string[]>(filesOf(NEW_AGENT_DRAFT_KEY), []);
  const launch = {
    ...chosen,
    attached,
    // Attached paths live in a draft of their own and are split off here. An empty list is truthy
    // and clears them; leaving the field out keeps them.
    set({ attached: next, ...others }: Partial<LaunchChoices>) {
      if (next) setAttached(next);
      chosen.set(others);
    },
  };
  // A run in the cloud costs money: pressed again after a lost answer, it is still one.
  const [, , sendOnce] = useDraft(NEW_AGENT_DRAFT_KEY, "");
  // submit is declared further down. The arrow looks it up when called, so it must not be called
  // while this render is still running.
  const dictation = useDictation(input, report, () => void submit());
  const models = useModelChoices();
  const plan = useModelCatalog();
  const { busy, run } = useAction();

  function attach(paths: string[]): void {
    // Paths that come out blank are dropped, and the Set below keeps a file from being attached
    // twice.
    const added = paths.map((path) => toRootRelative(path).trim()).filter(Boolean);
    launch.set({ attached: [...new Set([...launch.attached, ...added])] });
  }

  const choices = {
    setMode: (mode: string) => launch.set({ mode }),
    setPermission: (permission: PermissionLevel) => {
      launch.set({ permission });
      saveComposerPermission(permission);
      track("autonomy.selected", permission);
    },
    noteRunLocation: (location: string) => track("run_location.selected", location),
    setModel: (id: string) => {
      // Reads the model of this render, so "from" is the one being left.
      track("model.selected", id, { props: { from: models.modelId, plan: plan.current || "unknown" } });
      models.setModel(id);
    },
    setEffort: (level: string) => {
      models.setEffort(level);
      track("reasoning_effort.selected", level, { props: { model: models.modelId } });
    },
    setContext: (choice: number) => {
      models.setContext(choice);
      track("context_size.selected", String(choice), { value: choice, props: { model: models.modelId } });
    },
  };
  /** Nothing the user wrote is lost, nor what was written since. */
  const putBack = ({ text, images, attached }: Message) => {
    // Each part returns only if its place is still empty: with new text but no new images, the new
    // text stays and the old images come back.
    if (!input.currentText().trim()) input.write(text);
    setImages((present) => (present.length > 0 ? present : images));
    setAttached((present) => (present.length > 0 ? present : attached));
  };
  const state = {
    ...choices,
    input,
    attachments,
    dictation,
    models,
    launch,
    feedback,
    busy,
    sendOnce,
    putBack,
    /** The user has gone elsewhere, or is writing the next prompt. */
    isLeft: () => card.current === null || input.currentText().trim() !== "",
  };

  const send = async (background: boolean) => {
    // Read from the input at this moment; images and attached paths are those of the render.
    const text = input.currentText().trim();
    if (!text && images.length === 0) return;
    // Before submitPrompt, which clears the field, so the message is in the history even if
    // sending fails.
    input.remember(text, images);
    feedback.set({ notice: "", info: null });
    const message = { text, images, attached };
    try {
      await submitPrompt({ ...message, background }, state, props);
    } catch (error) {
      putBack(message);
      report(messageOf(error));
    }
  };

  const submit = ({ background = false } = {}) => run(() => send(background));

  const nextMode = () => {
    // Goes round: after the last own mode comes the first built-in one. A mode that is no longer
    // listed has index -1, which also leads to the first.
    const ids: string[] = [...AGENT_MODE_IDS, ...listCustomModes().map(({ id }) => id)];
    return ids[(ids.indexOf(launch.mode) + 1) % ids.length] as string;
  };
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // In an empty field the keys lead back, as everywhere.
    if (event.key === "Tab" && event.shiftKey && input.currentText()) {
      event.preventDefault();
      launch.set({ mode: nextMode() });
    } else if (input.takeKey(event)) {
      // Asked before the send key, so a key that the input has used for itself does not send as
      // well.
      return;
    } else if (isSendKey(event)) {
      event.preventDefault();
      // With Alt held, the send key starts the agent without showing its session.
      void submit({ background: event.altKey });
    }
  };

  return {
    ...state,
    submit,
    onKeyDown,
    toggleDictation: () => {
      if (dictation.listening) dictation.stop();
      else dictation.start();
      input.focusEnd();
    },
  };
}
