/** Rules, skills and subagents written from the user's description. */
import { freeSlug, slug } from "../../../lib/slug.ts";
import { readFileIfExists } from "../../../services/orchestrator/workspace.ts";
import { authorFileWithModel } from "./modelFile.ts";

/**
 * What sets one kind of file apart from another. The steps themselves are the same for all and
 * live in fileAuthor.
 */
interface GuidanceFile {
  defaultDescription: string;
  /**
   * Has to ask for the bare file, since the model's answer becomes the file's whole text.
   */
  system: string;
  /** Stands before the description. */
  request: string;
  /**
   * Called once for each name that is tried and again for the write, so it must give the same path
   * for the same name.
   */
  path(name: string): string;
  fallbackName: string;
}

/**
 * Takes the kind first and returns the command that takes the user's words. The free name has to
 * be found before the model's text is written, because authorFileWithModel replaces what is at the
 * path.
 */
const fileAuthor =
  ({ defaultDescription, system, request, path, fallbackName }: GuidanceFile) =>
  async (args: string): Promise<string> => {
    // The default also shapes the file's name: a blank /create-skill asks for "new skill" and
    // names the folder after it.
    const description = args.trim() || defaultDescription;
    // Only null counts as free. An empty file reads as "", which isn't null, so its name is taken
    // too.
    const name = await freeSlug(
      slug(description, fallbackName),
      async (name) => (await readFileIfExists(path(name))) !== null,
    );
    return authorFileWithModel(system, `${request} ${description}`, path(name));
  };

export const createRule = fileAuthor({
  defaultDescription: "general project conventions",
  system:
    "You author Tarnwick/Cursor project rules. Output ONLY a single .mdc file: YAML frontmatter with `description`, `globs` (optional) and `alwaysApply` (boolean), then a concise Markdown rule body. No prose.",
  request: "Write a project rule for:",
  path: (name) => `.tarnwick/rules/${name}.mdc`,
  fallbackName: "untitled",
});

export const createSkill = fileAuthor({
  defaultDescription: "new skill",
  system:
    "You author agent skills. Output ONLY a SKILL.md: YAML frontmatter with `name` and `description`, then a Markdown body describing when to use the skill and the steps to follow. No surrounding prose.",
  request: "Write a SKILL.md for:",
  // The name is a folder here, and the check looks for SKILL.md inside it: a folder without that
  // file counts as free.
  path: (name) => `.tarnwick/skills/${name}/SKILL.md`,
  fallbackName: "untitled",
});

export const createSubagent = fileAuthor({
  defaultDescription: "specialized helper",
  system:
    "You author agent subagent definitions. Output ONLY a Markdown file: YAML frontmatter with `name` and `description`, then a Markdown body that is the subagent's system prompt — its specialty, when to invoke it, the tools it should use, and its output contract. No extra prose.",
  request: "Write a subagent definition for:",
  path: (name) => `.tarnwick/agents/${name}.md`,
  fallbackName: "untitled",
});

export const createCursorRule = fileAuthor({
  defaultDescription: "project conventions",
  system:
    "You author Cursor project rules. Output ONLY a single .mdc file with YAML frontmatter (`description`, `globs`, `alwaysApply`) and a Markdown rule body. No prose.",
  request: "Write a Cursor rule for:",
  // Names are compared within .cursor/rules alone, so a rule under .tarnwick/rules may bear the
  // same one.
  path: (name) => `.cursor/rules/${name}.mdc`,
  fallbackName: "rule",
});
