/*
 * Gives out signed addresses under which a build's log can be read for a day, and answers them. An
 * address carries the build, the reader and the end of its time, and the signature covers all
 * three. The right to read is checked when the address is made and again at each opening, so it
 * ends with the reader's access.
 */
import type { EnvironmentBuild } from "../../src/lib/cloudRuns/environments.ts";
import type { Account } from "../accounts/accounts.ts";
import { findReader, readerNow } from "../accounts/readers.ts";
import type { Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { type Build, findBuild } from "./buildRecords.ts";
import { isBuildFor } from "./forRun.ts";
import { readSpec } from "./records.ts";

/** The browser that opens it sends no sign-in. */
const LIFETIME_MS = 24 * 3600_000;
/**
 * Signed together with the claims, so that a signature the vault made for another purpose doesn't
 * fit here.
 */
const KIND = "environment-log";

function addressOfLog({ vault, address }: Services, reader: Account, id: string): string {
  // The parts are joined by dots and split at dots again when read, so none of them may contain
  // one.
  const claims = `${id}.${readerNow(reader.id)}.${Date.now() + LIFETIME_MS}`;
  return `${address()}/environment-logs/${claims}.${vault.sign(`${KIND} ${claims}`)}`;
}

export function readBuildLog(services: Services, secret: string): string {
  const { db, vault } = services;
  const [id = "", reader = "", until = "", signature = ""] = secret.split(".");
  const isSigned =
    vault.isSigned(`${KIND} ${id}.${reader}.${until}`, signature) && Number(until) > Date.now();
  // The build is looked up only once signature and time hold. All refusals give the same 404, so
  // the reply doesn't tell which check failed.
  const build = isSigned && findBuild(db, id);
  const account = findReader(db, reader);
  if (!build || !account || !mayReadLog(services, account, build))
    throw failure(404, "This address has expired. Open the logs again in Tarnwick.");
  const { log } = db.get<{ log: string }>("SELECT log FROM environment_builds WHERE id = ?", id) ?? {};
  return log || "Nothing was printed yet.";
}

/** Whatever commands print or an agent tells of it: it comes out of the repositories. */
export function mayReadLog(
  services: Pick<Services, "db" | "vault" | "ownAddress">,
  account: Account,
  build: Pick<Build, "environmentId" | "version" | "isPersonal" | "accountId">,
): boolean {
  try {
    return isBuildFor(services, account, build, readSpec(services.db, build.environmentId, build.version));
  } catch {
    // Where the rights or the spec can't be determined because something throws, the answer is no.
    return false;
  }
}

/**
 * Optional fields are left out rather than sent as null. An error such as "`make` failed:" with
 * output below it is cut to "`make` failed".
 */
export const toReply = (services: Services, account: Account, build: Build): EnvironmentBuild => ({
  id: build.id,
  kind: build.kind,
  state: build.state,
  environment_version: build.version,
  ...(build.commit && { commit_sha: build.commit }),
  ...(build.finishedAt && { finished_at: build.finishedAt }),
  // The rest stands in the log.
  ...(build.error && { error: build.error.split("\n")[0]?.replace(/:$/, "") }),
  ...(mayReadLog(services, account, build) && { logs_url: addressOfLog(services, account, build.id) }),
});
