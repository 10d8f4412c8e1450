/** Installations of the GitHub App that give a workspace's runs access to repositories. */
import type { Account } from "../accounts/accounts.ts";
import type { Migrations } from "../shared/database.ts";
import type { Services } from "../shared/group.ts";

export const installationMigrations: Migrations = {
  group: "github-installations",
  steps: [
    `CREATE TABLE github_installations (
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       installation_id INTEGER NOT NULL,
       -- The user or organization at GitHub
       account_login TEXT NOT NULL COLLATE NOCASE,
       PRIMARY KEY (tenant_id, installation_id)
     );`,
  ],
};

/** The one on a user's or an organization's repositories, if the workspace has it. */
export function findInstallation(
  { db, settings }: Pick<Services, "db" | "settings">,
  account: Account,
  owner: string,
): number | null {
  if (!settings.github.app) return null;
  const row = db.get<{ id: number }>(
    "SELECT installation_id AS id FROM github_installations WHERE tenant_id = ? AND account_login = ?",
    account.tenantId,
    owner,
  );
  return row?.id ?? null;
}
