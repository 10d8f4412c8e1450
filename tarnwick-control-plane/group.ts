import type { Hono } from "hono";
import type { Target } from "../src/lib/target.ts";
import type { Account } from "./accounts/accounts.ts";
import type { Clock } from "./clock/clock.ts";
import type { CloudRuns } from "./cloud-runs/cloudRuns.ts";
import type { FileStore } from "./files/fileStore.ts";
import type { HostedGit } from "./hosted-git/hostedGit.ts";
import type { Jobs } from "./jobs/jobs.ts";
import type { LiveHub } from "./live/hub.ts";
import type { Mail } from "./mail/mail.ts";
import type { Telemetry } from "./manage/observability/telemetry/telemetry.ts";
import type { ModelGateway } from "./models/gateway.ts";
import type { KeptKeys } from "./models/keptKeys.ts";
import type { MediaGateway } from "./models/media/mediaGateway.ts";
import type { Searcher } from "./search/searcher.ts";
import type { Settings } from "./settings.ts";
import type { Database, Migrations } from "./shared/database.ts";
import type { Vault } from "./shared/vault.ts";

export interface Services {
  db: Database;
  settings: Settings;
  models: ModelGateway;
  media: MediaGateway;
  modelKeys: KeptKeys;
  jobs: Jobs;
  clock: Clock;
  files: FileStore;
  live: LiveHub;
  mail: Mail;
  git: HostedGit;
  vault: Vault;
  telemetry: Telemetry;
  search: Searcher;
  runs: CloudRuns;
  /** Whether the thing is there and open to the account; so are the texts that were copied out of it. */
  mayOpen(account: Account, target: Target): boolean;
  /** Printed at the start, for whoever makes the first account of a server. */
  firstAccountCode: string;
  /**
   * Where this server is reached, for links and addresses that it hands out: in a request, as its sender did,
   * since the application's page may load nothing from elsewhere.
   */
  address(): string;
  /** Where it listens, for programs of its own: its public name may not lead back, or by a certificate that nobody knows. */
  ownAddress(): string;
}

/** Set on every route under /v1 and on pages behind `requireSession`. */
export interface SignedIn {
  account: Account;
  /** One sign-in of one computer or browser. */
  sessionId: string;
}
export interface Sender extends SignedIn {
  /** Whether the sign-in still counts: a request may have to wait. */
  isSignedIn(): boolean;
}
export type App = Hono<{ Variables: Sender }>;

/** One subject of the API: a folder with its tables, routes and tests, listed once in app.ts. */
export interface Group {
  migrations?: readonly Migrations[];
  mount(app: App, services: Services): void;
}
