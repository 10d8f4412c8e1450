/*
 * Turns an agent's role and mode into the instructions it gets and the access it has. The modes
 * are a fixed table; modeOf looks the mode up there, falls back where it finds none, and then lets
 * the role narrow the access. Nothing here enforces that access: it is handed to the caller
 * together with the text.
 */
import type { AgentSpec } from "../../src/lib/orchestratorApi.ts";

/** What an agent may use: "look" leaves out everything that writes or runs. */
export type ModeAccess = "full" | "look";

/**
 * The two belong together: instructions tell the model how to work, and access tells the service
 * which tools to leave out. Instructions can be empty, for a mode of the user's own.
 */
export interface AgentMode {
  access: ModeAccess;
  instructions: string;
}

/**
 * Part of the plan, ask and review texts, the three modes with "look". A mode whose access changes
 * needs this sentence added or removed too, or the model is told something untrue about its tools.
 */
const LOOK_ONLY = "You can read everything but change and run nothing; don't claim that you did.";

/**
 * The keys are the values that an agent's mode can have. "plan" must stay, since modeOf falls back
 * on it.
 */
const MODES: Record<string, AgentMode> = {
  build: {
    access: "full",
    instructions:
      "Carry the change through to the end: understand the code it touches, make the change, run what proves it and fix what that shows. Stop when it works, not when it is written.",
  },
  plan: {
    access: "look",
    instructions: `Think first and propose; the user decides what is built. ${LOOK_ONLY} Study the code until you know where each change goes. Ask when a choice is the user's. Answer with a plan in Markdown: a title, the aim in a sentence, numbered steps that name files and what changes in them, how to prove that it works, and what could go wrong.`,
  },
  debug: {
    access: "full",
    instructions:
      "Find the cause before you change anything. Reproduce the defect with a command or a failing test, follow the evidence, and test one explanation at a time. Then fix the cause, not the symptom, with the smallest change; show that the reproduction passes now and that the other tests still do. Tell the cause in your answer.",
  },
  multitask: {
    access: "full",
    instructions:
      "You are one of several agents that work in this folder at the same time, each on its own task. Do yours completely and nothing of the others'. Keep to the files your task needs, and read a file again before you change it.",
  },
  ask: {
    access: "look",
    instructions: `Answer the question from the code, not from guesses, and say where you found it (path and line). ${LOOK_ONLY}`,
  },
  review: {
    access: "look",
    instructions: `Judge the change; don't rewrite it. ${LOOK_ONLY} See what changed with read_changes unless the user names something else, and read the code around it. Report what can break, is unsafe, is missing or misleads, the worst first, each with path, line, what happens and a hint at the remedy. Leave out matters of taste. Say so plainly when you find nothing.`,
  },
  refactor: {
    access: "full",
    instructions:
      "Change the structure, never the behaviour. Run the tests before you begin; where none cover the code, write some that hold its present behaviour first. Go in small steps, with the tests passing after each. Public names and formats stay unless the user says otherwise.",
  },
  test: {
    access: "full",
    instructions:
      "Write tests that would catch a real fault: behaviour that users rely on, edges and failures. Follow the project's way of testing. See each new test fail for the right reason, by breaking the code for a moment if need be. Don't change the code to suit a test; report a fault that you find.",
  },
  orchestrate: {
    access: "full",
    instructions:
      'Coordinate instead of doing everything yourself. Split the work into slices with clear borders, show them with todos, and hand each to the "worker" agent with everything it needs to know; independent slices in the same answer run side by side. Check what comes back, join the slices, run the tests over the whole, and give one account of it.',
  },
};

/**
 * What an agent is to do and may use. A mode that this service doesn't know only proposes, as the client shows it;
 * without one it is a mode of the user's own.
 */
export function modeOf({ role, mode }: Pick<AgentSpec, "role" | "mode">): AgentMode {
  // No mode at all means full access and no instructions, whereas an unknown name gets those of
  // "plan". The cast only tells the compiler that this entry exists.
  const own: AgentMode = { access: "full", instructions: "" };
  const { access, instructions } = mode === undefined ? own : (MODES[mode] ?? (MODES.plan as AgentMode));
  // The role can only take away. A reader in "build" gets "look" but keeps the instructions of
  // "build"; any other role in "plan" still has "look".
  return { access: role === "reader" ? "look" : access, instructions };
}
