import type { Account } from "../accounts/accounts.ts";
import { failure } from "../shared/errors.ts";
import type { Services } from "../shared/group.ts";
import type { Build } from "./buildRecords.ts";
import { isBuildFor } from "./forRun.ts";
import { readSpec } from "./records.ts";

/** The browser that opens it sends no sign-in. */
const LIFETIME_MS = 24 * 3600_000;
const KIND = "environment-log";

function addressOfLog({ vault, address }: Services, id: string): string {
  const claims = `${id}.${Date.now() + LIFETIME_MS}`;
  return `${address()}/environment-logs/${claims}.${vault.sign(`${KIND} ${claims}`)}`;
}

export function readBuildLog({ db, vault }: Services, secret: string): string {
  const [id = "", until = "", signature = ""] = secret.split(".");
  const row =
    vault.isSigned(`${KIND} ${id}.${until}`, signature) && Number(until) > Date.now()
      ? db.get<{ log: string }>("SELECT log FROM environment_builds WHERE id = ?", id)
      : undefined;
  if (!row) throw failure(404, "This address has expired. Open the logs again in Tarnwick.");
  return row.log || "Nothing was printed yet.";
}

/** Setup commands print what they find in the repositories. */
function mayReadLog(services: Services, account: Account, build: Build): boolean {
  try {
    return isBuildFor(services, account, build, readSpec(services.db, build.environmentId, build.version));
  } catch {
    return false;
  }
}

/** As the application reads it. */
export const toReply = (services: Services, account: Account, build: Build) => ({
  id: build.id,
  kind: build.kind,
  state: build.state,
  environment_version: build.version,
  ...(build.commit && { commit_sha: build.commit }),
  ...(build.finishedAt && { finished_at: build.finishedAt }),
  // The rest stands in the log.
  ...(build.error && { error: build.error.split("\n")[0]?.replace(/:$/, "") }),
  ...(mayReadLog(services, account, build) && { logs_url: addressOfLog(services, build.id) }),
});
