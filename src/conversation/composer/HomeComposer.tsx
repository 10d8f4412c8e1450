/*
 * Draws the prompt box from which new agents are started and leaves nearly all behaviour to the
 * object that useHomeComposer returns. Text, images, dictation, models, launch settings and
 * feedback are parts of that object; the controls show one part and write back through launch.set,
 * a setter of the composer or the input. The keyboard and the Run button end in the same object,
 * and useComposerCommands gets it whole. A seed from the parent is written in only after React has
 * drawn. Notices stand below the card and go away once their feedback field is emptied.
 */
import { useEffect, useRef } from "react";
import type { SlashCommandHost } from "../../agents/commands/index.ts";
import { type AgentModeId, resolveModeSpec } from "../../agents/modes/index.ts";
import { Button } from "../../app/controls/Button.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { ModelPicker } from "../../app/controls/ModelPicker.tsx";
import { Spoken } from "../../app/controls/Spoken.tsx";
import { withKeyNames } from "../../lib/keyNames.ts";
import { AttachedImages } from "./AttachedImages.tsx";
import { ComposerNotice } from "./ComposerNotice.tsx";
import {
  AutonomyPicker,
  ContextSizePicker,
  EffortPicker,
  MicrophoneButton,
  RunLocationPicker,
} from "./choices.tsx";
import { AttachedFiles } from "./newAgent/AttachedFiles.tsx";
import { ComparePicker } from "./newAgent/ComparePicker.tsx";
import { ExtraFoldersButton } from "./newAgent/ExtraFoldersButton.tsx";
import type { LaunchAgent } from "./newAgent/launchPrompt.ts";
import { ModeChip } from "./newAgent/ModeChip.tsx";
import { ShellRuns } from "./newAgent/ShellRuns.tsx";
import { useComposerCommands } from "./newAgent/useComposerCommands.ts";
import { useHomeComposer } from "./newAgent/useHomeComposer.ts";
import { PromptField } from "./PromptField.tsx";
import { skillInFront } from "./skillInFront.ts";
import "./composer.css";

/** What slash commands can do with the session that is shown; each says so itself where it can't. */
type SessionCommands = Pick<
  SlashCommandHost,
  | "activeSessionId"
  | "clearSession"
  | "forkSession"
  | "resumeSession"
  | "compactSession"
  | "usageStats"
  | "openInstructions"
>;

/**
 * The whole props object goes to useHomeComposer, so the session callbacks inherited here reach
 * the commands without being named in the JSX.
 */
export interface HomeComposerProps extends SessionCommands {
  onLaunch: LaunchAgent;
  /**
   * Gets the id of an agent that has just started, unless the user has typed on or left the page
   * meanwhile.
   */
  onSelect(id: string): void;
  /**
   * Gets the second agent when two models are compared; the first one goes to onSelect.
   */
  onOpenToSide(id: string): void;
  /** Opens Connect, where that is to be had. */
  onOpenMarketplace?: SlashCommandHost["openMarketplace"];
  /** Text to begin with; a new nonce puts it in again. */
  seed?: { text: string; nonce: number; selected?: string; mode?: AgentModeId };
}

/** Where the user says what agents are to do. */
export function HomeComposer(props: HomeComposerProps) {
  // Null until the first commit, so the hook that receives it can read it in effects and event
  // handlers, but not while drawing.
  const card = useRef<HTMLDivElement>(null);
  const composer = useHomeComposer(props, card);
  const { input, attachments, dictation, models, launch, feedback } = composer;
  useComposerCommands(composer);
  useSeed(props.seed, ({ text, selected, mode }) => {
    // What was being written isn't lost: Undo and the arrow keys bring it back.
    if (input.currentText().trim()) input.remember(input.currentText(), attachments.images);
    // Has to come after remember: once the seed is in, currentText() would give the seed and no
    // longer the user's own words.
    input.type(text, selected);
    // A seed that names no mode leaves the chosen one as it is.
    if (mode) launch.set({ mode });
  });

  // Run is off only while the trimmed text is empty and no image is attached: three blanks can't
  // be sent, one image without words can. Attached files alone don't enable it. The drop target is
  // spread on the card, so images can be dropped beside the text box too.
  return (
    <div className="composer-frame">
      <div ref={card} className="composer" {...attachments.dropTarget}>
        <AttachedFiles paths={launch.attached} onChange={(attached) => launch.set({ attached })} />
        <AttachedImages {...attachments} />
        <Spoken text={`Mode: ${resolveModeSpec(launch.mode).label}`} />
        <PromptField
          input={input}
          label="What should the agent do?"
          placeholder="Plan, Build, / for skills, @ for context"
          rows={3}
          suggestions="below"
          onPaste={attachments.onPaste}
          onKeyDown={composer.onKeyDown}
        />
        <div className="composer-controls">
          <ModeChip
            mode={launch.mode}
            onMode={(mode) => launch.set({ mode })}
            worktree={{
              on: launch.isolated,
              // Only notes the wish. The checkout is made at launch, and if that fails a notice
              // says so and nothing starts.
              onToggle: () => launch.set({ isolated: !launch.isolated }),
            }}
            onImage={attachments.pickImages}
            onPickSkill={(name) => input.writeAndFocus(skillInFront(name, input.currentText()))}
            onOpenMarketplace={props.onOpenMarketplace}
          />
          <AutonomyPicker value={launch.permission} onChange={composer.setPermission} />
          <RunLocationPicker onChosen={composer.noteRunLocation} />
          <ModelPicker
            value={models.modelId}
            title={`Model: ${models.model.label}`}
            onChange={composer.setModel}
          />
          <span className="composer-more">
            <ExtraFoldersButton
              folders={launch.extraRoots}
              onChange={(extraRoots) => launch.set({ extraRoots })}
            />
            <ComparePicker
              current={models.modelId}
              chosen={launch.compareWith}
              onChange={(compareWith) => launch.set({ compareWith })}
            />
            <EffortPicker choices={models} onChange={composer.setEffort} />
            <ContextSizePicker choices={models} fallback="200K" onChange={composer.setContext} />
            <span className="composer-end">
              <MicrophoneButton dictation={dictation} onPress={composer.toggleDictation} />
              <Button
                variant="primary"
                icon="arrow-up"
                busy={composer.busy}
                disabled={!input.text.trim() && attachments.images.length === 0}
                data-tip="Run (⌘↵) · Alt+↵ starts in the background without switching to it"
                onClick={() => void composer.submit()}
              >
                {composer.busy ? (
                  "Running…"
                ) : (
                  <span>
                    Run <span className="composer-run-keys">{withKeyNames("⌘↵")}</span>
                  </span>
                )}
              </Button>
            </span>
          </span>
        </div>
      </div>
      {feedback.notice && (
        <ComposerNotice icon="lock" urgent onDismiss={() => feedback.set({ notice: "" })}>
          <LinkedText text={feedback.notice} own />
        </ComposerNotice>
      )}
      {feedback.info && (
        <ComposerNotice onDismiss={() => feedback.set({ info: null })}>
          <code>{feedback.info.title}</code>
          <pre>{feedback.info.body}</pre>
        </ComposerNotice>
      )}
      <ShellRuns />
    </div>
  );
}

/**
 * Calls write once for each change of nonce: nonce 1 writes, a redraw with nonce 1 does nothing,
 * and nonce 2 writes even if the text is the same.
 */
function useSeed(
  seed: HomeComposerProps["seed"],
  write: (seed: NonNullable<HomeComposerProps["seed"]>) => void,
): void {
  // Undefined at first, so the first seed counts whatever its nonce. It lasts as long as the
  // component: a new mount takes the same seed again.
  const taken = useRef<number>(undefined);
  // Without a dependency list this runs after every render; the nonce decides, so the parent may
  // pass a new seed object each time.
  useEffect(() => {
    if (!seed || seed.nonce === taken.current) return;
    // Noted before the write is queued, so that a render in between can't queue the same seed
    // twice.
    taken.current = seed.nonce;
    // Input events that come while React draws put the old text back, and then Undo knows nothing any more.
    queueMicrotask(() => write(seed));
  });
}
