import { useAnswer } from "../../app/useAnswer.ts";
import { useStored } from "../../app/useStored.ts";
import type { Repository, RepositoryState } from "./repository.ts";

/** Every section of the panel gets this, and acts through it. */
export interface RepositoryProps {
  repository: Repository;
}

export const useRepositoryState = ({ subscribe, get }: Repository): RepositoryState =>
  useStored(subscribe, get);

/** A list of the repository, read again after every action. One that can't be read is empty. */
export function useRepositoryList<T>(
  { root }: Repository,
  revision: number,
  read: (root: string) => Promise<T[]>,
): T[] {
  return useAnswer([root, read], [revision], () => read(root).catch(() => [])) ?? [];
}
