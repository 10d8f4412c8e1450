import { AGENT_MODE_IDS, AGENT_MODES } from "../../modes/index.ts";
import { notice, type SlashCommand } from "../types.ts";

/** One for each built-in mode: switches to it, and launches an agent when a task is given. */
export const MODE_COMMANDS: SlashCommand[] = AGENT_MODE_IDS.map((mode) => ({
  name: mode,
  group: "Modes",
  summary: AGENT_MODES[mode].hint,
  argHint: "[task]",
  run({ args, setMode }) {
    setMode(mode);
    const goal = args.trim();
    return goal ? { kind: "submit", goal, mode } : notice(`Switched to ${AGENT_MODES[mode].label} mode.`);
  },
}));
