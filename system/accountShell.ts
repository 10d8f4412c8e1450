import { userInfo } from "node:os";

/** The shell of the user's account, for starts of a desktop that don't name one. undefined where there is none. */
export function accountShell(): string | undefined {
  try {
    const { shell } = userInfo();
    return shell && !/\/(nologin|false)$/.test(shell) ? shell : undefined;
  } catch {
    // Such as in a container, whose user has no account.
    return undefined;
  }
}
