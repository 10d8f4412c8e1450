import { type KeyboardEvent, useRef, useState } from "react";
import {
  applySkillMode,
  getSkillMode,
  listSkillCommandNames,
  parseSkillInvocation,
  setSkillMode,
} from "../../agents/commands/index.ts";
import { AGENT_MODE_IDS, AGENT_MODES, resolveModeSpec } from "../../agents/modes/index.ts";
import type { AgentSession, SessionChoices } from "../../agents/types.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { ModelPicker } from "../../app/controls/ModelPicker.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { PermissionLevel, PromptImage } from "../../lib/orchestratorApi.ts";
import { foldImagesIntoMessage } from "../../services/cloud/index.ts";
import type { ImageAttachment, ImageThumbnail } from "../../services/images.ts";
import { formatContextSize, modelSpecs } from "../../services/models/index.ts";
import { pathsToMentions } from "../../services/workspace/index.ts";
import { AttachedImages } from "./AttachedImages.tsx";
import { ComposerNotice } from "./ComposerNotice.tsx";
import { AutonomyPicker, ContextSizePicker, EffortPicker, MicrophoneButton } from "./choices.tsx";
import { runOwnCommand } from "./followUp/ownCommands.ts";
import { SkillPills } from "./followUp/SkillPills.tsx";
import { usePushToTalk } from "./followUp/usePushToTalk.ts";
import { useAttachments } from "./input/useAttachments.ts";
import { useDictation } from "./input/useDictation.ts";
import { useModelChoices } from "./input/useModelChoices.ts";
import { usePromptInput } from "./input/usePromptInput.ts";
import { ComposerPlusMenu } from "./menus/ComposerPlusMenu.tsx";
import { PromptField } from "./PromptField.tsx";
import { loadComposerPermission, saveComposerPermission } from "./permission.ts";
import { attachImages, expandMessage, IMAGES_ONLY_PROMPT } from "./prepareMessage.ts";
import { skillInFront } from "./skillInFront.ts";
import "./composer.css";
import "./followUp/followUp.css";

export interface FollowUpComposerProps {
  agent: AgentSession;
  running: boolean;
  onStop(): void;
  onSend(text: string, images?: PromptImage[], previews?: ImageThumbnail[]): void | Promise<void>;
  /** Keeps the message for when the agent is done. */
  onQueue?(text: string): void;
  /** Hands a queued message to the running agent. */
  onSteerQueued(index: number): unknown;
  onConfigure(choices: SessionChoices): void;
  onOpenMarketplace(filter?: { kind: "skill" | "mcp" }): void;
  onSideChat?(question: string): void;
  /** Answers a message for the user. */
  onInCloud?(prompt: string): Promise<string>;
}

/** Where the user goes on with a session. Another session starts afresh, from its own draft. */
export const FollowUpComposer = (props: FollowUpComposerProps) => (
  <SessionComposer key={props.agent.id} {...props} />
);

function SessionComposer(props: FollowUpComposerProps) {
  const { agent, running, onConfigure, onOpenMarketplace } = props;
  const root = agent.worktree || agent.workspaceRoot || "";
  const latest = useLatest(props);
  const card = useRef<HTMLDivElement>(null);
  const plusButton = useRef<HTMLButtonElement>(null);
  const [plusOpen, setPlusOpen] = useState(false);
  const [notice, setNotice] = useState("");
  const [permission, setPermission] = useState(agent.permission ?? loadComposerPermission());
  const [images, setImages] = useState<ImageAttachment[]>([]);
  const attachments = useAttachments(card, { images, setImages, addPaths, report: setNotice });
  const input = usePromptInput({
    draftKey: agent.id,
    historyKind: "followup",
    historyBeyond: "start and end",
    root: root || undefined,
    images: { list: images, set: setImages },
  });
  const dictation = useDictation(input, setNotice);
  const pushToTalk = usePushToTalk(dictation);
  const models = useModelChoices(agent);
  const mode = agent.mode ?? "build";

  function addPaths(paths: string[]): void {
    const before = input.currentText().trimEnd();
    input.writeAndFocus(`${before && `${before} `}${pathsToMentions(paths)} `);
  }
  const pickSkill = (skill: string) => input.writeAndFocus(skillInFront(skill, input.currentText()));

  /** `now`: without waiting for the agent to be done. */
  const submit = async (now: boolean) => {
    const text = input.currentText().trim();
    if (runOwnCommand(text, { ...props, agentId: agent.id, input, report: setNotice })) return;
    if (!text && images.length === 0) {
      const waiting = agent.queued?.length ?? 0;
      if (!now && running && waiting > 0) props.onSteerQueued(waiting - 1);
      return;
    }
    const message = text || IMAGES_ONLY_PROMPT;
    input.remember(message, images);
    input.clear();
    setImages([]);
    try {
      const expanded = await expandMessage(applySkillMode(message, getSkillMode(agent.id)), root);
      // The agent may have come to its end meanwhile.
      const { onQueue, onSend } = latest.current;
      if (!now && latest.current.running && onQueue) {
        onQueue(await foldImagesIntoMessage(expanded, images));
      } else {
        const ready = await attachImages(expanded, images, models.modelId);
        await onSend(ready.text, ready.images, ready.previews);
      }
    } catch (error) {
      if (!input.currentText().trim()) input.write(message);
      setImages((present) => (present.length > 0 ? present : images));
      setNotice(error instanceof Error ? error.message : String(error));
    }
  };

  /** "/skill …" with Alt+Enter makes the skill the chat's mode; the rest stays to be sent. */
  const takeSkillMode = (): boolean => {
    const typed = parseSkillInvocation(input.currentText().trim());
    if (!typed || !listSkillCommandNames().includes(typed.skill)) return false;
    setSkillMode(agent.id, typed.skill);
    input.write(typed.rest);
    setNotice(`/${typed.skill} is now this chat's mode. It applies to every message until removed.`);
    return true;
  };

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (pushToTalk.takeKeyDown(event) || input.takeKey(event)) return;
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (event.altKey && takeSkillMode()) return;
    void submit(event.metaKey || event.ctrlKey);
  };

  return (
    <div className="composer-frame">
      <SkillPills agentId={agent.id} onPickSkill={pickSkill} />
      {notice && <ComposerNotice onDismiss={() => setNotice("")}>{notice}</ComposerNotice>}
      <div ref={card} className="composer composer-follow-up" {...attachments.dropTarget}>
        <AttachedImages {...attachments} />
        {pushToTalk.time && (
          <div className="composer-listening" role="status">
            Listening {pushToTalk.time} <span>Release ⌃M to keep · Esc to cancel</span>
          </div>
        )}
        <PromptField
          input={input}
          label="Follow-up"
          placeholder="Send follow-up — / for skills, @ for context"
          rows={1}
          suggestions="above"
          onPaste={attachments.onPaste}
          onKeyDown={onKeyDown}
          onKeyUp={pushToTalk.takeKeyUp}
          onBlur={pushToTalk.end}
        />
        <div className="composer-controls">
          <IconButton
            ref={plusButton}
            icon="plus"
            label="Add modes, image, skills, MCP servers…"
            className={plusOpen ? "is-open" : ""}
            aria-haspopup="menu"
            aria-expanded={plusOpen}
            onClick={() => setPlusOpen(!plusOpen)}
          />
          <Dropdown
            label="Mode"
            title={`Mode: ${resolveModeSpec(mode).label}`}
            showHints
            value={mode}
            groups={[
              { group: "Mode", options: AGENT_MODE_IDS.map((id) => ({ value: id, ...AGENT_MODES[id] })) },
            ]}
            onChange={(id) => onConfigure({ mode: id })}
          />
          <AutonomyPicker
            value={permission}
            onChange={(level: PermissionLevel) => {
              setPermission(level);
              saveComposerPermission(level);
              onConfigure({ permission: level });
            }}
          />
          <ModelPicker
            value={models.modelId}
            align="right"
            title={`Model: ${models.model.label} (click to switch for the next message)`}
            onChange={models.setModel}
          />
          <EffortPicker
            choices={models}
            onChange={(level) => {
              models.setEffort(level);
              onConfigure({ reasoningEffort: level });
            }}
          />
          <ContextSizePicker
            choices={models}
            fallback={formatContextSize(modelSpecs(models.model).contextSize)}
            onChange={(choice) => onConfigure({ contextSize: models.setContext(choice) })}
          />
          <span className="composer-end">
            <MicrophoneButton
              dictation={dictation}
              onPress={() => {
                if (dictation.listening) dictation.stop();
                else dictation.start({ continuous: false });
                input.focusEnd();
              }}
            />
            {running ? (
              <IconButton
                icon="square"
                label="Stop the agent"
                className="composer-send"
                onClick={props.onStop}
              />
            ) : (
              <IconButton
                icon="arrow-up"
                label="Send follow-up"
                className="composer-send is-primary"
                disabled={!input.text.trim() && images.length === 0}
                onClick={() => void submit(true)}
              />
            )}
          </span>
        </div>
      </div>
      {plusOpen && (
        <ComposerPlusMenu
          anchor={plusButton}
          mode={mode}
          onMode={(id) => onConfigure({ mode: id })}
          onCreateMode={() => onOpenMarketplace()}
          onEditMode={() => onOpenMarketplace()}
          onImage={attachments.pickImages}
          onPickSkill={pickSkill}
          onSkills={() => onOpenMarketplace({ kind: "skill" })}
          onMcp={() => onOpenMarketplace({ kind: "mcp" })}
          onClose={() => setPlusOpen(false)}
        />
      )}
    </div>
  );
}
