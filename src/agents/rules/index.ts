/** Standing guidance: rules, skills and memories, found, matched and put into words for a prompt. */

export { type RuleMode, ruleApplyMode } from "../../lib/guidance.ts";
export {
  isFollowed,
  listFilesBelow,
  MAX_GUIDANCE_TEXT,
  PROJECT_SKILL_DIRS,
  ROOT_RULE_FILES,
  RULE_DIRS,
  readGuidance,
  USER_SKILL_DIRS,
} from "./files.ts";
export { importRuleFromUrl } from "./importRule.ts";
export { globMatcher, pathMatchesGlobs } from "./matching.ts";
export {
  addProjectMemory,
  loadCloudNotes,
  loadProjectMemories,
  MEMORIES_FILE,
  readMemoryNotes,
  removeProjectMemory,
  runMemoryCommand,
} from "./memories.ts";
export {
  buildRulesContext,
  loadProjectRules,
  loadRootRules,
  type ProjectRule,
  ruleNameFromPath,
} from "./rules.ts";
export {
  buildSkillsContext,
  loadSkills,
  parseSkillFile,
  type SkillRecord,
} from "./skills.ts";
export { loadSubagents, SUBAGENTS_FOLDER } from "./subagents.ts";
