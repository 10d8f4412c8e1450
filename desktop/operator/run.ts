/** One run of computer use: look at the screen, ask the model for an action, ask the person, act. */

import type { OperatorLogEntry, OperatorState } from "../../src/lib/bridgeTypes.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { act } from "./act.ts";
import type { ComputerControl, OperatorScreenshot } from "./control.ts";
import { chat, type GatewayOptions } from "./gateway.ts";
import {
  describe,
  isBlocked,
  isRisky,
  needsApproval,
  type OperatorAction,
  type OperatorMessage,
  type OperatorStep,
  parseStep,
  pruneImages,
  systemPrompt,
} from "./operatorCore.ts";

const PAUSE_MS = 700;
/**
 * Limits only what is kept of a reply in the history; parsing still gets the whole text.
 */
const MAX_REPLY = 2000;

/**
 * "skip" lets the run go on with a note to the model, while "stop" ends it.
 */
export type Decision = "approve" | "skip" | "stop";

export interface RunOptions extends GatewayOptions {
  task: string;
  autonomy: string;
  blockedApps: string[];
  /**
   * Counts turns of the model, not actions: a reply that can't be parsed, a skipped action and a
   * refused one each use up a step.
   */
  maxSteps: number;
}

export interface RunHost {
  control: ComputerControl;
  openUrl(url: string): Promise<void>;
  stopped: AbortSignal;
  publish(patch: Partial<OperatorState>): void;
  log(entry: OperatorLogEntry, patch?: Partial<OperatorState>): void;
  waitForDecision(): Promise<Decision>;
  /** Without the progress window on the screen: the model must see what it works on. */
  outOfSight<T>(work: () => Promise<T>): Promise<T>;
}

/** Resolves when the run has published its end; never fails. */
export async function runOperator(options: RunOptions, host: RunHost): Promise<void> {
  const { stopped, publish } = host;
  try {
    const ended = await runSteps(options, host);
    if (ended) return;
    // The signal picks the message: with `maxSteps` 20 and no abort it reads "Stopped after 20
    // steps."
    const message = stopped.aborted ? "Stopped." : `Stopped after ${options.maxSteps} steps.`;
    publish({ status: "stopped", message });
  } catch (error) {
    // An abort can surface as an error from whatever was being awaited, so it is reported as a
    // stop and not as a failure.
    if (stopped.aborted) publish({ status: "stopped", message: "Stopped." });
    else publish({ status: "failed", message: messageOf(error) });
  }
}

/** Answers whether the model ended the run by itself. */
async function runSteps(options: RunOptions, host: RunHost): Promise<boolean> {
  const { control, stopped, publish } = host;
  let messages: OperatorMessage[] = [];
  // Carries the outcome of one turn into the next screen message, which is how the model learns
  // whether its action worked, failed, was refused or was skipped.
  let note = "This is the screen now. Make the first move.";

  for (let number = 1; number <= options.maxSteps && !stopped.aborted; number++) {
    const frontApp = await control.frontApp();
    const screen = await host.outOfSight(() => control.capture());
    // The system prompt needs the size of the screen, which is known only once the first capture
    // is there.
    if (number === 1) messages = openingMessages(options, screen);
    const place = `Step ${number} of at most ${options.maxSteps}. App in front: ${frontApp || "unknown"}.`;
    messages = pruneImages([...messages, screenMessage(`${place} ${note}`, screen)]);
    publish({ step: number, status: "running", current: undefined });

    const reply = await chat(options, messages, stopped);
    messages.push({ role: "assistant", content: reply.slice(0, MAX_REPLY) });
    const step = parseStep(reply, screen.width, screen.height);
    if (!step) {
      note = "That reply wasn't one valid JSON action. Reply with exactly one.";
      continue;
    }
    // "ended" means that `takeStep` has already logged the final status, so `runOperator`
    // publishes nothing more; "stopped" leaves the last message to it.
    const next = await takeStep(step, { number, frontApp, scale: screen.scale }, options, host);
    if (next === "ended") return true;
    if (next === "stopped") return false;
    note = next.note;
  }
  return false;
}

function openingMessages(options: RunOptions, screen: OperatorScreenshot): OperatorMessage[] {
  return [
    { role: "system", content: systemPrompt(screen.width, screen.height, options.blockedApps) },
    { role: "user", content: `Task: ${options.task}` },
  ];
}

function screenMessage(text: string, screen: OperatorScreenshot): OperatorMessage {
  return {
    role: "user",
    content: [
      { type: "text", text },
      { type: "image", media_type: "image/png", data: screen.data },
    ],
  };
}

interface Situation {
  number: number;
  frontApp: string;
  scale: number;
}

/**
 * Takes one parsed step through its gates in order: final answers, blocked apps, the person's
 * approval, then a second look at the app in front before acting. A refusal, a skip or a failed
 * action comes back as a note, so the run continues and the model can choose something else.
 */
async function takeStep(
  step: OperatorStep,
  { number, frontApp, scale }: Situation,
  options: RunOptions,
  host: RunHost,
): Promise<"ended" | "stopped" | { note: string }> {
  const { control, stopped, publish } = host;
  const { action, why } = step;
  const text = describe(action);
  const log = (outcome: string, patch?: Partial<OperatorState>) =>
    host.log({ step: number, text, why, outcome }, patch);
  const refuse = (app: string) => {
    log("refused (blocked app)");
    return { note: `Refused: VARO is not allowed to act in ${app}. Find another way or ask.` };
  };

  // Finishing and asking touch no application, so they come before the block check and need no
  // approval.
  if (action.type === "done") {
    log("done", { status: "done", message: action.summary });
    return "ended";
  }
  if (action.type === "ask") {
    log("asked", { status: "needs_you", message: action.question });
    return "ended";
  }
  // Checked before the approval, so that the person isn't asked about an action that would be
  // refused anyway.
  const blocked = blockedApp(action, frontApp, options.blockedApps);
  if (blocked) return refuse(blocked);

  publish({ current: { text, why, risky: isRisky(step) } });
  if (needsApproval(options.autonomy, step)) {
    const decision = await host.waitForDecision();
    if (decision === "stop") return "stopped";
    if (decision === "skip") {
      log("skipped", { status: "running" });
      return { note: "The person skipped that action. Choose a different one, or ask them." };
    }
    publish({ status: "running" });
    // Whoever presses "Approve" brings the progress window to the front, and keys would go there.
    if (frontApp) await control.openApp(frontApp).catch(() => {});
  }

  // The model and the person took their time, and another application may have come to the front.
  const nowBlocked = blockedApp(action, await control.frontApp(), options.blockedApps);
  // Nothing is awaited between this check and the call of `act`, so a stop during the approval or
  // the lookup above still prevents the action.
  if (stopped.aborted) return "stopped";
  if (nowBlocked) return refuse(nowBlocked);

  let note: string;
  // Only errors of the action itself are turned into a note; those from captures or the model
  // reach `runOperator` and end the run.
  try {
    const outcome = await act(action, scale, control, host.openUrl);
    note = `Last action: ${text} — ${outcome}.`;
    log(outcome);
  } catch (error) {
    note = `Last action failed: ${messageOf(error)}`;
    log(`failed: ${messageOf(error)}`);
  }
  // Also waits after a failure, before the loop takes the next screenshot.
  await control.pause(PAUSE_MS);
  return { note };
}

/** The application that the action may not touch, null when it may go ahead. */
function blockedApp(action: OperatorAction, frontApp: string, blocked: string[]): string | null {
  if (action.type === "wait" || action.type === "open_url") return null;
  const target = action.type === "open_app" ? action.name : frontApp;
  // Opening an app is tested at both ends: it is refused when the named app is blocked and also
  // while a blocked one is in front.
  return isBlocked(frontApp, blocked) || isBlocked(target, blocked) ? target : null;
}
