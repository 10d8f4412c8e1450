import type { Hono } from "hono";
import type { Account } from "../accounts/accounts.ts";
import type { ModelGateway } from "../models/gateway.ts";
import type { Settings } from "../settings.ts";
import type { Database, Migrations } from "./database.ts";

export interface Services {
  db: Database;
  settings: Settings;
  models: ModelGateway;
}

/** Set on every route under /v1 and on pages behind `requireSession`. */
export interface SignedIn {
  account: Account;
  /** One sign-in of one computer or browser. */
  sessionId: string;
}
export type App = Hono<{ Variables: SignedIn }>;

/** One subject of the API: a folder with its tables, routes and tests, listed once in app.ts. */
export interface Group {
  migrations?: readonly Migrations[];
  mount(app: App, services: Services): void;
}
