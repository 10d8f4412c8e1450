/** Slack workspaces in which the owner's app is installed, each linked by somebody of a workspace here. */
import type { SlackInstallation } from "../../src/lib/automations/records.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { isReachable } from "../settings.ts";
import { changeWhole } from "../shared/answerOnce.ts";
import { audit } from "../shared/audit.ts";
import type { Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { requireOwnWay, wayBack } from "../shared/wayBack.ts";
import { callSlack } from "./api.ts";

export const slackMigrations: Migrations = {
  group: "slack",
  steps: [
    `CREATE TABLE slack_installations (
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       team_id TEXT NOT NULL,
       team_name TEXT NOT NULL,
       token TEXT NOT NULL,
       PRIMARY KEY (tenant_id, team_id)
     );
     CREATE INDEX slack_installations_by_team ON slack_installations (team_id);`,
  ],
};

type SlackServices = Pick<Services, "db" | "settings" | "vault">;

export const listInstallations = ({ db }: SlackServices, tenantId: string): SlackInstallation[] =>
  db.all<SlackInstallation>(
    "SELECT team_id, team_name FROM slack_installations WHERE tenant_id = ? ORDER BY team_name",
    tenantId,
  );

export const listLinkedTenants = ({ db }: SlackServices, teamId: string): string[] =>
  db
    .all<{ id: string }>("SELECT tenant_id AS id FROM slack_installations WHERE team_id = ?", teamId)
    .map(({ id }) => id);

/** A call with the access that a Slack workspace gave; without `teamId`, the first of the workspace here. */
export async function callSlackTeam<T extends object>(
  { db, settings, vault }: SlackServices,
  { tenantId, teamId }: { tenantId: string; teamId?: string | undefined },
  method: string,
  fields: Record<string, string | undefined>,
): Promise<T> {
  const row = db.get<{ token: string }>(
    `SELECT token FROM slack_installations WHERE tenant_id = ?1 AND (?2 IS NULL OR team_id = ?2)
     ORDER BY team_name LIMIT 1`,
    tenantId,
    teamId ?? null,
  );
  if (!row) throw failure(409, "Tarnwick isn't in your Slack. Add it on the Automations page.");
  return callSlack<T>(settings.slack?.api ?? "", method, fields, vault.open(row.token));
}

const SCOPES = [
  "app_mentions:read",
  "reactions:read",
  "channels:history",
  "groups:history",
  "chat:write",
  "users:read",
];
const PURPOSE = "slack-link";

function requireSlackApp({ settings }: SlackServices) {
  if (!settings.slack) {
    throw failure(
      409,
      "This control plane has no Slack app yet. Its documentation tells how to make one and where its keys go (Help, Documentation, “Slack”).",
    );
  }
  if (!isReachable(settings)) {
    throw failure(409, "Slack can't reach this control plane: it has no public address.");
  }
  return settings.slack;
}

const callbackOf = ({ settings }: SlackServices) => `${settings.publicUrl}/slack/installed`;

export function installAddress(services: SlackServices, account: Account): string {
  const { client_id, site } = requireSlackApp(services);
  const state = wayBack(services, account, PURPOSE);
  const query = { client_id, scope: SCOPES.join(","), redirect_uri: callbackOf(services), state };
  return `${site}/oauth/v2/authorize?${new URLSearchParams(query)}`;
}

interface Granted {
  access_token: string;
  team: { id: string; name: string };
}

/** Slack sends the browser back with a code. */
export async function linkInstallation(
  services: SlackServices,
  account: Account,
  { code, state }: { code: string; state: string },
): Promise<string> {
  const { api, client_id, client_secret } = requireSlackApp(services);
  requireOwnWay(services, account, PURPOSE, state);
  const { access_token, team } = await callSlack<Granted>(api, "oauth.v2.access", {
    client_id,
    client_secret,
    code,
    redirect_uri: callbackOf(services),
  });
  changeWhole(services.db, () => {
    services.db.run(
      "INSERT OR REPLACE INTO slack_installations VALUES (?, ?, ?, ?)",
      account.tenantId,
      team.id,
      team.name,
      services.vault.seal(access_token),
    );
    audit(services.db, account, "connected", `the Slack workspace ${team.name}`);
  });
  return team.name;
}

/** Guests and people of other companies, who share a channel, don't belong to it. */
export async function isTeamMember(
  services: SlackServices,
  team: { tenantId: string; teamId: string },
  user: string,
): Promise<boolean> {
  const { user: found } = await callSlackTeam<{
    user: {
      team_id?: string;
      deleted?: boolean;
      is_bot?: boolean;
      is_restricted?: boolean;
      is_stranger?: boolean;
    };
  }>(services, team, "users.info", { user });
  return (
    found.team_id === team.teamId &&
    !found.deleted &&
    !found.is_bot &&
    !found.is_restricted &&
    !found.is_stranger
  );
}
