/** What GitHub sends to the owner's app, when this control plane has a public address. */
import { createHmac } from "node:crypto";
import { findAccount } from "../../accounts/accounts.ts";
import { forgetInstallation } from "../../github/app.ts";
import { hasInstallation } from "../../github/installations.ts";
import type { Services } from "../../group.ts";
import { failure } from "../../shared/errors.ts";
import { isSameText } from "../../shared/isSameText.ts";
import { keepForAutomations } from "../incoming.ts";
import { listWaitingForGithub, noteRepositoryName } from "../records.ts";
import { githubPayload, readGithubEvent } from "./events.ts";
import { waitsFor } from "./react.ts";

interface HookRequest {
  header(name: string): string | undefined;
  body: string;
}

export function requireFromGithub({ settings }: Services, { header, body }: HookRequest): void {
  const secret = settings.github.app?.webhook_secret;
  const expected = secret && `sha256=${createHmac("sha256", secret).update(body).digest("hex")}`;
  if (!expected || !isSameText(expected, header("x-hub-signature-256") ?? ""))
    throw failure(403, "This request doesn't come from GitHub.");
}

/** Of the app itself: it was suspended or taken away, or covers other repositories now. */
const OF_INSTALLATION = ["installation", "installation_repositories"];

export function receiveFromGithub(services: Services, { header, body }: HookRequest): void {
  // The other of the two content types that GitHub offers.
  const text = body.startsWith("payload=") ? (new URLSearchParams(body).get("payload") ?? "") : body;
  const parsed = githubPayload.safeParse(JSON.parse(text));
  const { repository, installation } = parsed.data ?? {};
  const kind = header("x-github-event") ?? "";
  if (installation && OF_INSTALLATION.includes(kind)) forgetInstallation(services.settings, installation.id);
  if (!parsed.success || !repository || !installation) return;
  const { id: number, full_name } = repository;
  if (number) noteRepositoryName(services.db, number, full_name);
  const id = header("x-github-delivery") ?? "";
  const event = readGithubEvent(kind, full_name, parsed.data, id);
  if (!event) return;
  // Only to workspaces that the installation belongs to: others may not read the repository.
  const theirs = listWaitingForGithub(services.db).filter((automation) => {
    if (!waitsFor(automation, full_name, event)) return false;
    const account = findAccount(services.db, automation.accountId);
    return account && hasInstallation(services, account, installation.id);
  });
  keepForAutomations(services, theirs, { from: "github", repository: full_name, event });
}
