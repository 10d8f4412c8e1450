/*
 * Draws the field and controls with which a user goes on with a session. The text, images,
 * dictation and model choices live in useFollowUp, which gets all the props and hands back the
 * state and handlers that the markup binds. Typing, pasting and dropping go into that hook, and
 * the send button calls its submit. Changes of mode, permission, effort and context size go out
 * through onConfigure, without which those controls are not drawn. The only state kept here is
 * whether the plus menu is open.
 */
import { type MouseEvent, useRef, useState } from "react";
import { AGENT_MODE_IDS, AGENT_MODES, resolveModeSpec } from "../../agents/modes/index.ts";
import type { AgentSession, SessionChoices } from "../../agents/types.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { ModelPicker } from "../../app/controls/ModelPicker.tsx";
import { leaveFocus } from "../../app/lostFocus.ts";
import type { PromptImage } from "../../lib/orchestratorApi.ts";
import type { ImageAttachment, ImageThumbnail } from "../../services/images.ts";
import { formatContextSize, modelSpecs } from "../../services/models/index.ts";
import { AttachedImages } from "./AttachedImages.tsx";
import { ComposerNotice } from "./ComposerNotice.tsx";
import { AutonomyPicker, ContextSizePicker, EffortPicker, MicrophoneButton } from "./choices.tsx";
import { SkillPills } from "./followUp/SkillPills.tsx";
import { useFollowUp } from "./followUp/useFollowUp.ts";
import { ComposerPlusMenu } from "./menus/ComposerPlusMenu.tsx";
import { PromptField } from "./PromptField.tsx";
import { saveComposerPermission } from "./permission.ts";
import { skillInFront } from "./skillInFront.ts";
import "./composer.css";
import "./followUp/followUp.css";

/**
 * Optional callbacks also decide what is drawn: without onConfigure there are no pickers and no
 * plus menu, and with onAnswer the field's placeholder asks for an answer.
 */
export interface FollowUpComposerProps {
  session: AgentSession;
  /**
   * Stop is shown only if this is true and onStop is given; otherwise the button sends, even while
   * the agent runs.
   */
  running: boolean;
  onStop?: (() => void) | undefined;
  onSend(text: string, images?: PromptImage[], previews?: ImageThumbnail[]): void | Promise<void>;
  /** Says yes to what the agent asks; answers false when it asks nothing of that kind. */
  onAllow?(): boolean;
  /** There while the agent waits with a question: what is typed answers it. */
  onAnswer?: ((text: string) => void) | undefined;
  /** Keeps the message for when the agent is done. */
  onQueue?(text: string, images?: ImageAttachment[]): void;
  /** Hands a queued message to the running agent. */
  onSteerQueued(index: number): unknown;
  /** Without it the session works as it was started, and takes words only. */
  onConfigure?(choices: SessionChoices): void;
  /** Opens Connect. */
  onOpenMarketplace?(filter?: { kind: "skill" | "mcp" }): void;
  /**
   * The markup below doesn't use this or the two callbacks after it; they reach useFollowUp along
   * with the other props.
   */
  onSideChat?(question: string): void;
  onFork?(): void;
  onCompact?(): void;
  /** Answers a message for the user. */
  onInCloud?(prompt: string): Promise<string>;
}

/** "Stop" takes the place of "Send": a double click would end what it has just sent. */
const onePress =
  (press: () => void) =>
  ({ detail }: MouseEvent): void => {
    // The browser counts quick clicks in detail: the first has 1 and passes, the second has 2 and
    // is dropped, even if the button has changed in between. A press by keyboard has 0 and passes.
    if (detail < 2) press();
  };

/** Where the user goes on with a session. Another session starts afresh, from its own draft. */
export const FollowUpComposer = (props: FollowUpComposerProps) => (
  <SessionComposer key={props.session.id} {...props} />
);

/**
 * Expects to be mounted under the session's id as key. Its refs, its open menu and the state of
 * useFollowUp then end with the session instead of passing to the next.
 */
function SessionComposer(props: FollowUpComposerProps) {
  const { session, running, onConfigure, onOpenMarketplace } = props;
  // Goes to useFollowUp and is also bound to the element that takes dropped images.
  const card = useRef<HTMLDivElement>(null);
  // The plus menu is drawn outside the card and takes this button as its anchor.
  const plusButton = useRef<HTMLButtonElement>(null);
  const [plusOpen, setPlusOpen] = useState(false);
  // What isn't named here stays together in composer: the notice, the key handler, submit and the
  // dictation switch.
  const { input, attachments, dictation, pushToTalk, models, ...composer } = useFollowUp(props, card);
  // A session without a mode counts as "build", in the picker as well as in the plus menu.
  const mode = session.mode ?? "build";
  const modeLabel = resolveModeSpec(mode).label;
  // Serves both the pills and the plus menu. The text is asked for at the moment of the pick, so
  // that the skill is joined to what stands in the field then.
  const pickSkill = (skill: string) => input.writeAndFocus(skillInFront(skill, input.currentText()));

  // Send is off only when there is neither text nor image: three blanks alone disable it, three
  // blanks with one image don't. The plus menu needs onConfigure as well as plusOpen, so it
  // vanishes with its button if the session can't be configured.
  return (
    <div className="composer-frame">
      <SkillPills agentId={session.id} onPickSkill={pickSkill} />
      {composer.notice && (
        <ComposerNotice onDismiss={composer.dismissNotice}>{composer.notice}</ComposerNotice>
      )}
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
          placeholder={props.onAnswer ? "Type your answer…" : "Send follow-up — / for skills, @ for context"}
          rows={1}
          suggestions="above"
          onPaste={attachments.onPaste}
          onKeyDown={composer.onKeyDown}
          onKeyUp={pushToTalk.takeKeyUp}
          onBlur={pushToTalk.end}
        />
        <div className="composer-controls">
          {onConfigure && (
            <>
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
                title={`Mode: ${modeLabel}`}
                placeholder={modeLabel}
                showHints
                value={mode}
                groups={[
                  { group: "Mode", options: AGENT_MODE_IDS.map((id) => ({ value: id, ...AGENT_MODES[id] })) },
                ]}
                onChange={(id) => onConfigure({ mode: id })}
              />
              <AutonomyPicker
                value={session.permission ?? "default-approvals"}
                onChange={(level) => {
                  // The level goes two ways: here it is saved without reference to a session, and
                  // the next call applies it to this one.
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
            </>
          )}
          <span className="composer-more">
            {onConfigure && (
              <>
                <EffortPicker
                  choices={models}
                  onChange={(level) => {
                    // The picker reads its value from models, so the choice is set there as well
                    // as sent to the session. Context size differs: what setContext returns is
                    // what the session gets, so that call has to come first.
                    models.setEffort(level);
                    onConfigure({ reasoningEffort: level });
                  }}
                />
                <ContextSizePicker
                  choices={models}
                  fallback={formatContextSize(modelSpecs(models.model).contextSize)}
                  onChange={(choice) => onConfigure({ contextSize: models.setContext(choice) })}
                />
              </>
            )}
            <span className="composer-end">
              <MicrophoneButton dictation={dictation} onPress={composer.toggleDictation} />
              {running && props.onStop ? (
                <IconButton
                  icon="square"
                  size={12}
                  label="Stop the agent"
                  className="composer-send is-stop"
                  onPointerDown={leaveFocus}
                  onClick={onePress(props.onStop)}
                />
              ) : (
                <IconButton
                  icon="arrow-up"
                  label="Send follow-up"
                  className="composer-send is-primary"
                  disabled={!input.text.trim() && attachments.images.length === 0}
                  onPointerDown={leaveFocus}
                  onClick={onePress(() => void composer.submit(true))}
                />
              )}
            </span>
          </span>
        </div>
      </div>
      {plusOpen && onConfigure && (
        <ComposerPlusMenu
          anchor={plusButton}
          mode={mode}
          onMode={(id) => onConfigure({ mode: id })}
          onCreateMode={onOpenMarketplace && (() => onOpenMarketplace())}
          onEditMode={onOpenMarketplace && (() => onOpenMarketplace())}
          onImage={attachments.pickImages}
          onPickSkill={pickSkill}
          onSkills={onOpenMarketplace && (() => onOpenMarketplace({ kind: "skill" }))}
          onMcp={onOpenMarketplace && (() => onOpenMarketplace({ kind: "mcp" }))}
          onClose={() => setPlusOpen(false)}
        />
      )}
    </div>
  );
}
