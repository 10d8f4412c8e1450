/*
 * Reads the sign-in status and then the repository list into one React state, on mount and on each
 * reload. Every run takes a number from a shared counter, and its results reach the state only
 * while that number is the latest.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { messageOf } from "../../lib/messageOf.ts";
import {
  type GitHubAuthStatus,
  type GitHubRepo,
  getGitHubAuthStatus,
  listGitHubRepos,
} from "../../services/github/index.ts";

export interface GitHubAccount {
  /** Null before it was read. */
  status: GitHubAuthStatus | null;
  repos: readonly GitHubRepo[];
  loading: boolean;
  /** Why there is no list, or not all of it. */
  error: string;
  reload(): Promise<void>;
}

/** The user's connection to GitHub, and the repositories that it reaches. */
export function useGitHubAccount(): GitHubAccount {
  const [state, setState] = useState<Omit<GitHubAccount, "reload">>({
    status: null,
    repos: [],
    loading: true,
    error: "",
  });
  const turn = useRef(0);
  const reload = useCallback(async () => {
    const mine = ++turn.current;
    const show = (changes: Partial<GitHubAccount>) => {
      if (mine === turn.current) setState((now) => ({ ...now, ...changes }));
    };
    show({ loading: true, error: "" });
    const status = await getGitHubAuthStatus();
    show({ status });
    if (!status.authed) return show({ repos: [], loading: false });
    // A failed listing leaves the repositories of the previous run in place and adds only the
    // message.
    await listGitHubRepos().then(
      ({ repos, missing }) => show({ repos, error: missing, loading: false }),
      (error: unknown) => show({ error: messageOf(error), loading: false }),
    );
  }, []);
  useEffect(() => {
    void reload();
    return () => {
      // Raising the counter on unmount makes answers still under way fail the comparison in show,
      // so they set no state.
      turn.current++;
    };
  }, [reload]);
  return { ...state, reload };
}
