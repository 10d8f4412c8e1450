/** Where the standing instructions of a project and its user lie, for the UI and for agents alike. */
export const RULE_DIRS = [".tarnwick/rules", ".cursor/rules"];
/** The first that exists holds for the whole project. */
export const ROOT_RULE_FILES = [".tarnwickrules", ".cursorrules", "AGENTS.md"];
export const PROJECT_SKILL_DIRS = [
  ".tarnwick/skills",
  ".cursor/skills",
  ".agents/skills",
  ".claude/skills",
  ".codex/skills",
];
/** Folders of other tools, whose rules and skills the user may leave out. */
export const OTHER_TOOLS = [".cursor", ".claude", ".codex", ".agents"];
/** Below the home folder. */
export const USER_SKILL_DIRS = [".tarnwick/skills", ".cursor/skills"];
