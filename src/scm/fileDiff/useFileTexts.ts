import { useEffect, useState } from "react";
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
  const [texts, setTexts] = useState<FileTexts | null>(null);
  const { root } = repository;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision asks for a new look
  useEffect(() => {
    let left = false;
    void Promise.all([
      readHeadVersion(oldPathOf(path) ?? path, root, base).catch(() => null),
      readFile(changedPath(path), root).catch(() => null),
    ]).then(([head, file]) => {
      if (!left) setTexts({ head: head ?? "", working: file?.content ?? "" });
    });
    return () => {
      left = true;
    };
  }, [root, path, base, revision]);
  return texts;
}
