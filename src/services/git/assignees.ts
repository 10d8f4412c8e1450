import { askGhPages } from "./ghJson.ts";

/** Logins of those who can be given issues and pull requests of the repository. */
export async function listAssignees(root?: string): Promise<string[]> {
  const users = await askGhPages<{ login?: string }>("repos/{owner}/{repo}/assignees", root);
  return users.flatMap(({ login }) => login || []);
}
