/** What becomes of a text in the composer: a shell line, a command, or a goal for agents. */
import {
  dispatchSlashCommand,
  runActionSkill,
  runBuiltinRuleCommand,
  type SlashCommandHost,
} from "../../../agents/commands/index.ts";
import { normalizeApprovalLevel } from "../../../agents/permissions/levels.ts";
import { runMemoryCommand } from "../../../agents/rules/index.ts";
import { requestSettings } from "../../../services/buses.ts";
import { copyToClipboard } from "../../../services/clipboard.ts";
import { getRunLocation } from "../../../services/cloudRuns/index.ts";
import { getLastRequestId, trackEvent } from "../../../services/controlPlane/index.ts";
import { getEditorContext } from "../../../services/editorContext.ts";
import { toggleVimMode } from "../../../services/settings/vimMode.ts";
import type { HomeComposerProps } from "../HomeComposer.tsx";
import type { Message } from "../input/underway.ts";
import { expandCommand, NO_CLOUD_TASK } from "../prepareMessage.ts";
import { launchPrompt } from "./launchPrompt.ts";
import { runShellLine } from "./runShellLine.ts";
import { searchWorkspace } from "./searchWorkspace.ts";
import { startCloudRun } from "./startCloudRun.ts";
import type { HomeComposerState } from "./useHomeComposer.ts";

/**
 * Text, images and attached paths as they were when the user sent them. The composer is emptied
 * along the way, so later steps read from here.
 */
interface Submission extends Message {
  /** Without showing the new session. */
  background: boolean;
}
/**
 * The hook passes its state on before it adds these three, so nothing here can call them.
 */
type Composer = Omit<HomeComposerState, "submit" | "onKeyDown" | "toggleDictation">;

/** Where a kind of customization is managed when there is no marketplace. */
const SETTINGS_PAGES: Record<string, string> = { mcp: "tools", hook: "hooks" };

/**
 * The blank belongs to it: "/shellfish" is no shell line.
 */
const SHELL_PREFIX = "/shell ";

/** Throws with a message for the user when nothing came of it. */
export async function submitPrompt(
  submission: Submission,
  composer: Composer,
  host: HomeComposerProps,
): Promise<void> {
  const { text } = submission;
  // The text arrives trimmed, so a bare "/shell " is met here as "/shell" and would miss the
  // prefix test below.
  if (text === SHELL_PREFIX.trim()) askForMore(SHELL_PREFIX, "Say what to run: /shell npm test", composer);
  if (text.startsWith(SHELL_PREFIX)) {
    const command = text.slice(SHELL_PREFIX.length).trim();
    // Can be cleared before the run: runShellLine records a refusal or failure as an ended command
    // instead of throwing, so the text need not be put back.
    composer.input.clear();
    await runShellLine(command);
    return;
  }
  // Before the slash commands, as "/in-cloud" is one by its looks.
  const cloudTask = cloudTaskOf(text);
  if (cloudTask !== null) return runInCloud(cloudTask, submission, composer);
  if (text.startsWith("/") && (await runCommand(submission, composer, host))) return;
  const goal = await expandCommand(text);
  // An unchanged text means that no command was expanded, so a leading /loop, /side or /btw is
  // still what the user typed.
  if (goal === text) refuseThreadCommand(text);
  await start({ goal, typed: text, mode: composer.launch.mode }, submission, composer, host);
}

/** null for what is to be done here. */
function cloudTaskOf(text: string): string | null {
  // "/in-cloud fix it" gives "fix it", a bare "/in-cloud" gives an empty task, and "/in-cloudy"
  // gives null. The s flag lets a task run over several lines.
  const [command, task = ""] = /^\/in-cloud(?:\s+(.*))?$/is.exec(text) ?? [];
  if (command) return task;
  // Other slash commands stay here even when the cloud is the chosen location.
  return !text.startsWith("/") && getRunLocation() === "cloud" ? text : null;
}

async function runInCloud(task: string, { images }: Submission, composer: Composer): Promise<void> {
  if (images.length > 0) throw new Error("A cloud agent can't see images. Remove them, or run it here.");
  if (!task) askForMore("/in-cloud ", NO_CLOUD_TASK, composer);
  const notice = await startCloudRun(task, composer.models.modelId, composer.sendOnce);
  // Only after the start has succeeded; if it throws, the text is still in the field.
  composer.input.clear();
  composer.feedback.set({ notice });
}

/** Behind the command's blank the suggestions close, which would hide the notice. */
function askForMore(command: string, notice: string, { input }: Composer): never {
  // The written command survives the error that follows: putBack writes only into an empty field.
  input.writeAndFocus(command);
  throw new Error(notice);
}

/** As a goal, it would start an agent that can do nothing with it. */
function refuseThreadCommand(text: string): void {
  // The name must end there: "/loop 5m" is refused, "/looping" is not.
  const name = /^\/(loop|side|btw)(?=\s|$)/i.exec(text)?.[1];
  if (name) throw new Error(`/${name.toLowerCase()} works in a conversation. Start an agent first.`);
}

/** Answers false when the text is no command after all, or one that expands into a goal. */
async function runCommand(
  submission: Submission,
  composer: Composer,
  host: HomeComposerProps,
): Promise<boolean> {
  const { text } = submission;
  const { input, feedback } = composer;
  const result = await dispatchSlashCommand(text, commandHost(composer, host));
  switch (result.kind) {
    case "submit":
      // The result brings its own goal and mode, which take the place of the composer's. Here the
      // goal also counts as what was typed.
      await start({ ...result, typed: result.goal }, submission, composer, host);
      return true;
    case "compose":
      // Returns instead of breaking, because the clear at the end would wipe the text just
      // written.
      input.writeAndFocus(result.text);
      return true;
    case "passthrough": {
      // Tried in turn, each only if the one before had no answer. If all answer null, the text
      // goes back to submitPrompt to be expanded into a goal.
      const answer =
        (await runMemoryCommand(text)) ?? (await runActionSkill(text)) ?? (await runBuiltinRuleCommand(text));
      if (answer === null) return false;
      feedback.set({ notice: answer });
      break;
    }
    case "notice":
      feedback.set({ notice: result.message });
      break;
    case "info":
      feedback.set({ info: result });
      break;
  }
  input.clear();
  return true;
}

/**
 * Empties the composer, launches on this machine, then shows the sessions or puts the message
 * back.
 */
async function start(
  what: { goal: string; typed: string; mode: string },
  submission: Submission,
  { input, attachments, launch, models, feedback, putBack, isLeft }: Composer,
  host: HomeComposerProps,
): Promise<void> {
  const { images, attached, background } = submission;
  // Emptied before the launch, so that the next prompt can be written meanwhile. isLeft takes any
  // text in the field for that next prompt, so the sent one has to be gone by then.
  input.clear();
  attachments.setImages([]);
  launch.set({ attached: [] });
  trackEvent("agent.launch", {
    category: "composer",
    target: models.modelId,
    value: what.goal.length,
    props: {
      mode: what.mode,
      effort: models.effort,
      permission: launch.permission,
      run_location: "local",
      background,
      images: images.length,
      attached: attached.length,
    },
  });
  // Later parts win: with "build" chosen in the composer and "plan" in what, the request says
  // "plan". The attached paths come from the submission in the same way.
  const request = { ...launch, ...models, ...what, images, attached };
  // The first id is the session to show; further ones exist only when models are compared. An
  // error passes through to the caller, which puts the message back.
  const [first, ...others] = await input.keepUntilSent(submission, () =>
    launchPrompt(request, host.onLaunch),
  );
  if (!first) {
    // The user has decided against the folder, not against the words.
    putBack(submission);
    return;
  }
  // A checkout may take a while. Nobody is to be torn out of what they write meanwhile.
  if ((background && others.length === 0) || isLeft()) {
    feedback.set({ notice: "Started in the background — see it in Sessions." });
    return;
  }
  // Also reached by a background start that compares models, as long as the user has stayed: the
  // sessions are then shown side by side.
  host.onSelect(first);
  for (const id of others) host.onOpenToSide(id);
}

/**
 * The getters answer from the composer as it was at sending, so a value set by a command is not
 * seen by a later get of the same command.
 */
function commandHost(composer: Composer, host: HomeComposerProps): SlashCommandHost {
  const { launch, models } = composer;
  return {
    ...host,
    getMode: () => launch.mode,
    setMode: composer.setMode,
    currentModelId: () => models.modelId,
    setModelId: models.setModel,
    currentPermission: () => launch.permission,
    // An unknown level sets the current permission again, so a mistyped one changes nothing.
    setPermission: (level) => composer.setPermission(normalizeApprovalLevel(level) ?? launch.permission),
    currentEffort: () => models.effort,
    setEffort: models.setEffort,
    // Without a marketplace, "mcp" leads to the page "tools", "hook" to "hooks", and a kind not in
    // the table to "rules".
    openMarketplace: (filter) =>
      host.onOpenMarketplace
        ? host.onOpenMarketplace(filter)
        : requestSettings(SETTINGS_PAGES[filter.kind] ?? "rules"),
    // A failed copy becomes false instead of an error, so the command can answer for it.
    copyText: (text) =>
      copyToClipboard(text).then(
        () => true,
        () => false,
      ),
    searchWorkspace,
    lastRequestId: getLastRequestId,
    editorSnapshot: getEditorContext,
    toggleVim: toggleVimMode,
  };
}
