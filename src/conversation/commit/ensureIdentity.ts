import { confirmAction } from "../../app/notices/notices.ts";
import { getAccount } from "../../services/account.ts";
import { hasGitIdentity, setGitIdentity } from "../../services/git/identity.ts";

/** On a fresh computer git doesn't know its user, but the account does. Answers whether to go on. */
export async function ensureIdentity(root?: string): Promise<boolean> {
  const account = getAccount();
  const name = account?.name || [account?.firstName, account?.lastName].filter(Boolean).join(" ");
  const email = account?.email;
  // Without a name to offer, git says itself what it lacks.
  if (!name || !email || (await hasGitIdentity(root))) return true;
  const isAgreed = await confirmAction({
    title: `Commit as ${name} <${email}>?`,
    message: "git doesn't know your name yet. It will stand in the commits that you make in this repository.",
    confirmLabel: `Commit as ${name}`,
  });
  if (!isAgreed) return false;
  const { ok, output } = await setGitIdentity({ name, email }, root);
  if (!ok) throw new Error(`git could not note your name: ${output.trim()}`);
  return true;
}
