/** The built-in skills: commands that expand into a prompt, and commands that do something themselves. */
import { messageOf } from "../../../lib/messageOf.ts";
import { createHookFromDescription } from "../authoring/createHook.ts";
import { createRule, createSkill, createSubagent } from "../authoring/guidanceFiles.ts";
import { parseCommandText } from "../commandText.ts";
import { AUTOMATE, BABYSIT, CANVAS, GOAL, SPLIT_PRS } from "./promptSkills.ts";
import { runRemoteControlSkill } from "./remoteControl.ts";

interface SkillEntry {
  name: string;
  description: string;
}
/**
 * `kind` decides which member exists: a prompt has a `body` for the agent, an action has a `run`
 * that does the work here. Both expanders below check it before they touch either.
 */
export type SkillCommand =
  | (SkillEntry & { kind: "prompt"; body: string })
  /** Answers the text to show. */
  | (SkillEntry & { kind: "action"; run(args: string): Promise<string> | string });

const prompt = (name: string, description: string, body: string): SkillCommand => ({
  kind: "prompt",
  name,
  description,
  body,
});
const action = (
  name: string,
  description: string,
  run: (args: string) => Promise<string> | string,
): SkillCommand => ({ kind: "action", name, description, run });

/**
 * Names must be in lower case, because `findSkillCommand` lowers only what was typed. The help
 * text lists the names in this order.
 */
export const SKILL_COMMANDS: readonly SkillCommand[] = [
  prompt(
    "automate",
    "Create an Automation that runs an agent on a schedule, on save, or on demand.",
    AUTOMATE,
  ),
  prompt(
    "goal",
    "Give the agent a long-lived objective it keeps working on until it's met, with evidence.",
    GOAL,
  ),
  prompt(
    "split-prs",
    "Split this branch's changes into smaller independent pull requests (asks before changing git).",
    SPLIT_PRS,
  ),
  prompt("babysit", "Keep a pull request merge-ready by triaging CI, conflicts, and review.", BABYSIT),
  prompt("canvas", "Build a live React/HTML/SVG/Mermaid canvas artifact you can preview inline.", CANVAS),
  action(
    "create-hook",
    "Create an agent lifecycle hook (.tarnwick/hooks.json) to observe or gate the loop.",
    createHookFromDescription,
  ),
  action("create-rule", "Create a persistent project rule (.tarnwick/rules/<name>.mdc).", createRule),
  action("create-skill", "Scaffold a reusable agent skill (.tarnwick/skills/<name>/SKILL.md).", createSkill),
  action(
    "create-subagent",
    "Create a specialized subagent (.tarnwick/agents/<name>.md) for a focused task.",
    createSubagent,
  ),
  action(
    "remote-control",
    "Carry on from your phone: let the Tarnwick app watch and steer this computer's agents (/remote-control off to stop).",
    runRemoteControlSkill,
  ),
];

export const listSkillCommandNames = (): string[] => SKILL_COMMANDS.map(({ name }) => name);
/**
 * Expects the bare name without its slash, in any case; the first entry of that name wins.
 */
export const findSkillCommand = (name: string): SkillCommand | undefined =>
  SKILL_COMMANDS.find((command) => command.name === name.toLowerCase());

/** The prompt that "/skill task" stands for; null when the text names no prompt skill. */
export function expandPromptSkill(text: string): string | null {
  const typed = parseCommandText(text);
  const skill = typed && findSkillCommand(typed.name);
  // One check covers three cases: text that is no command, an unknown name and an action skill. In
  // the first two `skill` is null or undefined, so its `kind` can't equal "prompt".
  if (skill?.kind !== "prompt") return null;
  const task = typed?.args.trim();
  // "/goal ship it" gives the goal text, a blank line, the heading "## Task" and below it "ship
  // it". With nothing but blanks after the name, the body goes out alone, without an empty
  // heading.
  return task ? `${skill.body}\n\n## Task\n${task}` : skill.body;
}

/** Answers the text to show; null when the text names no action skill. */
export async function runActionSkill(text: string): Promise<string | null> {
  const typed = parseCommandText(text);
  const skill = typed && findSkillCommand(typed.name);
  // Null means "not mine", so a caller can try other kinds of command; a skill that ran answers
  // with a string, even when it failed.
  if (!typed || skill?.kind !== "action") return null;
  try {
    // The await has to stay inside the try: with a bare return, the rejection of an asynchronous
    // skill would pass the catch by and reach the caller. It also lets `run` answer with a plain
    // string, as `runRemoteControlSkill` does.
    return await skill.run(typed.args);
  } catch (error) {
    // The failure becomes text to show like any other answer, unlike in `dispatchSlashCommand`,
    // where errors go on to the caller.
    return `Skill failed: ${messageOf(error)}`;
  }
}
