/*
 * Lets the user read and change the model, the approval level and the reasoning effort from the
 * prompt. Each command takes getters and setters from its context, so the state itself lives with
 * the host and is read anew at each run. /auto-run, /yolo and /disableYolo all set the one
 * approval level, while /max-mode picks from the levels that the current model offers.
 */
import {
  allModels,
  type ModelEntry,
  reasoningEffortOptions,
  resolveModel,
} from "../../../services/models/index.ts";
import { approvalLevelLabel } from "../../permissions/levels.ts";
import { info, notice, type SlashCommand, type SlashCommandContext } from "../types.ts";

const group = "Model & Autonomy";

/**
 * Expects the words in lower case: only the models' side is lowered here.
 */
function findModelByWords(words: string): ModelEntry | undefined {
  const models = allModels();
  // From strict to loose; the order decides which match wins.
  const matches: ((model: ModelEntry) => boolean)[] = [
    ({ id }) => id.toLowerCase() === words,
    ({ label }) => label.toLowerCase() === words,
    ({ id, label }) => label.toLowerCase().includes(words) || id.toLowerCase().includes(words),
  ];
  // Each test goes through the whole list before the next one counts. With "alpha-mini" listed
  // ahead of "alpha", typing "alpha" finds the second by its exact id, though the first contains
  // the word too.
  return matches.map((match) => models.find(match)).find(Boolean);
}

function chooseModel({ args, currentModelId, setModelId }: SlashCommandContext) {
  const words = args.trim();
  if (!words) {
    const current = currentModelId();
    // The blank mark is as wide as the dot with its space, so the labels line up.
    const lines = allModels().map(({ id, label }) => `${id === current ? "● " : "  "}${label}  —  ${id}`);
    return info("Models", lines.join("\n"));
  }
  // Lowered for the search only; the notice below quotes the words as typed.
  const model = findModelByWords(words.toLowerCase());
  if (!model) return notice(`No model matches "${words}". Try /model to list them.`);
  setModelId(model.id);
  return notice(`Model set to ${model.label}.`);
}

function switchAutoRun({ args, currentPermission, setPermission }: SlashCommandContext) {
  const level = currentPermission();
  switch (args.trim().toLowerCase()) {
    case "":
    case "status":
      // Only Default Approvals counts as off, so the status reads ON after /yolo as well. The
      // label in brackets tells the two apart.
      return notice(
        `Auto-run is ${level === "default-approvals" ? "OFF" : "ON"} (autonomy: ${approvalLevelLabel(level)}).`,
      );
    case "on":
      // Goes to Bypass Approvals, a step below the Full Auto that /yolo sets.
      setPermission("bypass-approvals");
      return notice("Auto-run ON — tool calls are auto-approved.");
    case "off":
      setPermission("default-approvals");
      return notice("Auto-run OFF — sensitive actions require approval.");
    default:
      return notice("Usage: /auto-run [on|off|status]");
  }
}

function switchMaxMode({ args, currentModelId, currentEffort, setEffort }: SlashCommandContext) {
  const levels = reasoningEffortOptions(resolveModel(currentModelId()));
  // Relies on the options running from least to most effort.
  const maximum = levels.at(-1);
  // With low, medium and high, normal is medium; with low and high alone, it is low. A single
  // level serves as both, so on and off then set the same.
  const normal = levels.find(({ id }) => id === "medium") ?? levels[0];
  // Both are undefined only for an empty list; past this line they are sure to exist.
  if (!maximum || !normal) return notice("This model doesn't expose a reasoning-effort control.");
  const wish = args.trim().toLowerCase();
  if (wish === "status") {
    const current = currentEffort();
    // An effort that isn't among this model's levels is shown by its bare id.
    const label = levels.find(({ id }) => id === current)?.label ?? current;
    return notice(`Max mode is ${current === maximum.id ? "ON" : "OFF"} (effort: ${label}).`);
  }
  // Only "off" lowers the effort. Blank input, "on" and any other word but "status" choose the
  // maximum.
  const chosen = wish === "off" ? normal : maximum;
  setEffort(chosen.id);
  return notice(`Max mode ${wish === "off" ? "OFF" : "ON"} — effort set to ${chosen.label}.`);
}

/**
 * The command names and levels in this text are written out by hand, so it has to change along
 * with the commands below.
 */
const sandboxText = (level: string) => `Current autonomy: ${approvalLevelLabel(level)}

Terminal commands run through a permission gate (deny rules, an allowlist, and a safety classifier) before executing. Autonomy levels:
• Default Approvals — asks before terminal / sensitive actions.
• Bypass Approvals — auto-approves tool calls, still asks questions.
• Full Auto — auto-approves everything and never pauses.

Change it with /auto-run, /yolo, or /disableYolo.`;

export const MODEL_AUTONOMY_COMMANDS: SlashCommand[] = [
  {
    name: "model",
    group,
    argHint: "[name]",
    summary: "Switch the model used for new agents",
    run: chooseModel,
  },
  {
    name: "auto-run",
    aliases: ["autorun"],
    group,
    argHint: "[on|off|status]",
    summary: "Toggle auto-approval of tool & terminal actions",
    run: switchAutoRun,
  },
  {
    name: "yolo",
    aliases: ["autoApprove", "auto-approve"],
    group,
    summary: "Full autonomy — auto-approve everything, never pause",
    // /auto-run off leads back from here too, since it sets the same level as /disableYolo.
    run({ setPermission }) {
      setPermission("full-auto");
      return notice("Full Auto ON — every tool call is auto-approved and the agent won't pause to ask.");
    },
  },
  {
    name: "disableYolo",
    aliases: ["disableAutoApprove", "disable-auto-approve"],
    group,
    summary: "Return autonomy to Default Approvals",
    run({ setPermission }) {
      setPermission("default-approvals");
      return notice("Autonomy set to Default Approvals.");
    },
  },
  {
    name: "max-mode",
    aliases: ["maxmode"],
    group,
    argHint: "[on|off|status]",
    summary: "Toggle maximum reasoning effort",
    run: switchMaxMode,
  },
  {
    name: "sandbox",
    group,
    summary: "Explain command sandboxing & autonomy levels",
    // Reads the level when the command runs, not when this list is built.
    run: ({ currentPermission }) => info("Sandbox & Autonomy", sandboxText(currentPermission())),
  },
];
