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

/** `account` is set on every route under /v1 and on pages behind `requireSession`. */
export type App = Hono<{ Variables: { account: Account } }>;

/** One subject of the API: a folder with its tables, routes and tests, listed once in app.ts. */
export interface Group {
  migrations?: readonly Migrations[];
  mount(app: App, services: Services): void;
}
