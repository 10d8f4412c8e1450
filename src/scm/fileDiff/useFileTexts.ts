import { useAnswer } from "../../app/useAnswer.ts";
import { readHeadVersion } from "../../services/git/diff.ts";
import { changedPath } from "../../services/git/paths.ts";
import { readFile } from "../../services/orchestrator/workspace.ts";
import { oldPathOf } from "../changes/changeRows.ts";
import type { Repository } from "../repository/repository.ts";
import { useRepositoryState } from "../repository/useRepository.ts";

export interface FileTexts {
  /** "" for a new file. */
  head: string;
  /** "" for a deleted one. */
  working: string;
}

/** The file in the last commit, or another, and on disk, read again after every action. */
export function useFileTexts(repository: Repository, path: string, base?: string): FileTexts | null {
  const { revision } = useRepositoryState(repository);
  const { root } = repository;
  const texts = useAnswer([root, path, base], [revision], async () => {
    const [head, file] = await Promise.all([
      readHeadVersion(oldPathOf(path) ?? path, root, base).catch(() => null),
      readFile(changedPath(path), root).catch(() => null),
    ]);
    return { head: head ?? "", working: file?.content ?? "" };
  });
  return texts ?? null;
}
