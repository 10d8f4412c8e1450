import { useEffect, useMemo, useRef, useState } from "react";
import { useWorkspaceRefresh } from "../../../app/useWorkspaceRefresh.ts";
import { filesOf, lastFilesOf } from "../../../services/search/filesOf.ts";
import { loadSkills } from "../../rules/index.ts";
import { listCustomCommands } from "../customCommands.ts";
import { loadMcpPromptCommands } from "../mcpPrompts.ts";
import type { CompletionToken } from "./completionToken.ts";
import { type CompletionSources, NO_SOURCES } from "./suggestions.ts";

const loadCustomCommands = async (root: string) => ({ customCommands: await listCustomCommands(root) });
const loadSkillList = async (root: string) => ({ skills: await loadSkills(root) });

/** Lists what completion needs when it is first needed in a folder, and keeps it as long as the composer. */
export function useCompletionSources(kind: CompletionToken["kind"], root: string): CompletionSources {
  const [byRoot, setByRoot] = useState<Record<string, Partial<CompletionSources>>>({});
  const asked = useRef(new Set<string>());
  // Agents and users make new files all the time.
  const changes = useWorkspaceRefresh(kind === "at");

  // biome-ignore lint/correctness/useExhaustiveDependencies: `changes` stands for the files
  useEffect(() => {
    const add = (found: Partial<CompletionSources>) =>
      setByRoot((all) => ({ ...all, [root]: { ...all[root], ...found } }));
    const load = (name: string, source: (root: string) => Promise<Partial<CompletionSources>>) => {
      const key = `${name} ${root}`;
      if (asked.current.has(key)) return;
      asked.current.add(key);
      // What can't be listed is missing from the suggestions, and is asked for again next time.
      source(root).then(add, () => asked.current.delete(key));
    };
    if (kind === "at") {
      const paths = lastFilesOf(root);
      if (paths) add({ paths });
      filesOf(root).then(
        (paths) => add({ paths }),
        () => {},
      );
    }
    if (kind !== "slash") return;
    load("commands", loadCustomCommands);
    load("skills", loadSkillList);
    // MCP servers come and go. Their commands lie in the registry: the new state has the list made again.
    void loadMcpPromptCommands(root || undefined).then(() => add({}));
  }, [kind, root, changes]);

  return useMemo(() => ({ ...NO_SOURCES, ...byRoot[root] }), [byRoot, root]);
}
