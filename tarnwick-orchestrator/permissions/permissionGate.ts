import { DANGER_WARNING, judgeCommand, looksDangerous, type RuleLists } from "../../src/lib/commandRules.ts";
import type { PermissionLevel } from "../../src/lib/orchestratorApi.ts";
import type { ConfirmOption, SessionEventFields } from "../../src/lib/sessionEvents.ts";
import type { AllowedCommands } from "./allowedCommands.ts";

/** The agent reads the message as the result of its call. */
export class PermissionRefused extends Error {
  /** The refusal in words for the user. */
  readonly shown: string;

  constructor(message: string, shown = message) {
    super(message);
    this.shown = shown;
  }
}

type ConfirmRequest = SessionEventFields<"confirm_request">;
/** Puts a request before the user and gives the choice. */
export type AskForPermission = (request: ConfirmRequest) => Promise<string>;

const MAX_LABEL = 50;
const ONCE: ConfirmOption = { label: "Allow", choice: "once" };
const SESSION: ConfirmOption = { label: "Allow for session", choice: "session" };
/** A longer one is told by the card alone, where all of it stands. */
const always = (command: string): ConfirmOption => ({
  label: `Always allow ${command.length > MAX_LABEL || command.includes("\n") ? "this command" : `“${command}”`}`,
  choice: "always",
});
const SKIP: ConfirmOption = { label: "Skip", choice: "skip" };

const DECLINED =
  "The user declined this. Don't try the same thing another way; go on without it or say what you would need it for.";

export interface CommandPlace {
  absolute: string;
  /** The absolute path behind all links. */
  real: string;
  /** null for the folder of the session, where commands run unless it is said otherwise. */
  shown: string | null;
  /** What the user allows in the workspace says nothing about other folders. */
  isOutside: boolean;
}

/** Decides what an agent may do by itself, and remembers what the user has allowed. */
export class PermissionGate {
  readonly #rules: RuleLists;
  readonly #allowed: AllowedCommands;
  readonly #granted = new Set<string>();
  level: PermissionLevel;

  /** `rules` may change from turn to turn. */
  constructor(level: PermissionLevel, rules: RuleLists, allowed: AllowedCommands) {
    this.level = level;
    this.#rules = rules;
    this.#allowed = allowed;
  }

  async checkCommand(command: string, place: CommandPlace, ask: AskForPermission): Promise<void> {
    const verdict = judgeCommand(this.#rules, command);
    if (verdict === "deny")
      throw new PermissionRefused("This command is blocked by one of the user's deny rules.");
    const { shown, isOutside } = place;
    const key = `command ${command} in ${place.real}`;
    if (this.#isGranted(key)) return;
    if (!isOutside && (verdict === "allow" || (await this.#allowed.has(place.real, command)))) return;
    const detail = [
      looksDangerous(command) && DANGER_WARNING,
      shown && `It runs in ${shown}${isOutside ? ", outside the workspace" : ""}.`,
    ].filter(Boolean);
    const choice = await ask({
      title: "Run this command?",
      ...(detail.length > 0 && { detail: detail.join(" ") }),
      risk: "modifies_remote",
      command,
      tool: "shell",
      // Shown by `command` already.
      args: {},
      options: isOutside ? [ONCE, SESSION, SKIP] : [ONCE, SESSION, always(command), SKIP],
    });
    this.#accept(choice, key);
    if (choice !== "always") return;
    // The answer holds for this session, even if it can't be stored.
    await this.#allowed
      .add(place.real, command)
      .catch((error: unknown) => console.warn("[permissions] the command could not be kept:", error));
  }

  /** Anything else that needs the user's word. One grant covers every action with its key; `within`: keys that say more. */
  async check(
    key: string,
    request: ConfirmRequest,
    ask: AskForPermission,
    within: readonly string[] = [],
  ): Promise<void> {
    if ([key, ...within].some((granted) => this.#isGranted(granted))) return;
    this.#accept(await ask({ ...request, options: [ONCE, SESSION, SKIP] }), key);
  }

  #isGranted(key: string): boolean {
    return this.level !== "default-approvals" || this.#granted.has(key);
  }

  #accept(choice: string, key: string): void {
    if (!["once", "session", "always"].includes(choice))
      throw new PermissionRefused(DECLINED, "You declined this.");
    if (choice !== "once") this.#granted.add(key);
  }
}
