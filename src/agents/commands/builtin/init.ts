/*
 * Writes a project's guide for agents from a few telling files at its root. The texts that exist
 * are cut, joined under their paths and sent to the model, whose answer replaces the target file.
 */
import { readProjectFiles } from "../../../services/configFiles.ts";
import { authorFileWithModel } from "../authoring/modelFile.ts";
import { notice, type SlashCommand } from "../types.ts";

/**
 * AGENTS.md is among them, so an existing guide reaches the model before it is replaced.
 */
const TELLING_FILES = ["package.json", "README.md", "AGENTS.md", "pyproject.toml", "Cargo.toml", "go.mod"];
/**
 * Counted in characters for each file: all six together add at most 24,000, besides their
 * headings.
 */
const MAX_FILE_TEXT = 4000;

const INSTRUCTION =
  "You write concise AGENTS.md contributor/agent guides. Output ONLY Markdown: a short project overview, build & test commands, code conventions, and gotchas. No surrounding prose or code fences.";

async function projectContextForInit(): Promise<string> {
  const files = (await readProjectFiles(TELLING_FILES)).filter(({ text }) => text.trim());
  // Blank files were dropped above, so a project with only an empty README also gets this line.
  if (files.length === 0) return "(no package/readme files found — infer conventions from the codebase)";
  return files.map(({ path, text }) => `# ${path}\n${text.slice(0, MAX_FILE_TEXT)}`).join("\n\n");
}

/**
 * The whole argument must be this word, in any case: "Copilot" counts, "copilot please" doesn't.
 */
export const isForCopilot = (args: string): boolean => args.trim().toLowerCase() === "copilot";

export const initCommand: SlashCommand = {
  name: "init",
  group: "Configure",
  argHint: "[copilot]",
  summary: "Generate an AGENTS.md guide for this project",
  async run({ args }) {
    const target = isForCopilot(args) ? ".github/copilot-instructions.md" : "AGENTS.md";
    const request = `Write ${target} for this project.\n\n${await projectContextForInit()}`;
    return notice(`${await authorFileWithModel(INSTRUCTION, request, target)}.`);
  },
};
