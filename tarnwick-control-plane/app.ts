import { Hono, type MiddlewareHandler } from "hono";
import { except } from "hono/combine";
import { contextStorage } from "hono/context-storage";
import { cors } from "hono/cors";
import { csrf } from "hono/csrf";
import { secureHeaders } from "hono/secure-headers";
import { FRAMED_PAGE_HEADER, FRAMED_PAGE_REFUSAL } from "../src/lib/framedPage.ts";
import { uiOrigins } from "../src/lib/uiOrigins.ts";
import { accountsGroup } from "./accounts/routes.ts";
import { requireToken } from "./accounts/session.ts";
import { agentTeamGroup } from "./agent-team/routes.ts";
import { automationsGroup } from "./automations/routes.ts";
import { billingGroup } from "./billing/routes.ts";
import { calendarGroup } from "./calendar/routes.ts";
import { chatGroup } from "./chat/routes.ts";
import { chatLibraryGroup } from "./chat-library/routes.ts";
import { mountCanvasPages } from "./cloud-runs/canvases.ts";
import { cloudRunsGroup } from "./cloud-runs/routes.ts";
import { codeIndexGroup } from "./code-index/routes.ts";
import { designGroup } from "./design/routes.ts";
import { documentsGroup } from "./documents/routes.ts";
import { mountDriveLinks } from "./drive/links.ts";
import { driveGroup } from "./drive/routes.ts";
import { environmentsGroup } from "./environments/routes.ts";
import { filesGroup } from "./files/routes.ts";
import { mountStorage } from "./files/storage.ts";
import { githubGroup } from "./github/routes.ts";
import type { App, Group, Services } from "./group.ts";
import { hostedGitGroup } from "./hosted-git/routes.ts";
import { mountHttpDoor } from "./hosted-git/transfer/httpDoor.ts";
import { liveGroup } from "./live/routes.ts";
import { dashboardsGroup } from "./manage/dashboards/routes.ts";
import { dataGroup } from "./manage/data/routes.ts";
import { financeGroup } from "./manage/finance/routes.ts";
import { hrGroup } from "./manage/hr/routes.ts";
import { itGroup } from "./manage/it/routes.ts";
import { observabilityGroup } from "./manage/observability/routes.ts";
import { opsGroup } from "./manage/ops/routes.ts";
import { salesGroup } from "./manage/sales/routes.ts";
import { suitesGroup } from "./manage/suites.ts";
import { memoryGroup } from "./memory/routes.ts";
import { modelsGroup } from "./models/routes.ts";
import { notificationsGroup } from "./notifications/routes.ts";
import { eventsGroup } from "./org/events.ts";
import { feedbackGroup } from "./org/feedbackRoutes.ts";
import { marketplaceGroup } from "./org/marketplace.ts";
import { mcpPolicyGroup } from "./org/mcpPolicy.ts";
import { modulesGroup } from "./org/modules.ts";
import { orgGroup } from "./org/routes.ts";
import { ownerPagesGroup } from "./owner-pages/routes.ts";
import { phoneGroup } from "./phone/routes.ts";
import { isLocalName, type Settings } from "./settings.ts";
import { answerFormsOnce, answerOnce, makeChangesWhole } from "./shared/answerOnce.ts";
import { answerError, failure } from "./shared/errors.ts";
import { limitBody, MAX_BODY, MAX_VISITOR_BODY, receiveBody } from "./shared/validation.ts";
import { siteGroup } from "./site/routes.ts";
import { slackGroup } from "./slack/routes.ts";
import { spacesGroup } from "./spaces/routes.ts";
import { targetsGroup } from "./targets.ts";
import { varoGroup } from "./varo/routes.ts";

export const groups: readonly Group[] = [
  accountsGroup,
  orgGroup,
  modulesGroup,
  mcpPolicyGroup,
  marketplaceGroup,
  modelsGroup,
  chatGroup,
  chatLibraryGroup,
  filesGroup,
  driveGroup,
  documentsGroup,
  designGroup,
  notificationsGroup,
  calendarGroup,
  memoryGroup,
  codeIndexGroup,
  feedbackGroup,
  eventsGroup,
  billingGroup,
  phoneGroup,
  liveGroup,
  spacesGroup,
  agentTeamGroup,
  suitesGroup,
  dashboardsGroup,
  hostedGitGroup,
  cloudRunsGroup,
  automationsGroup,
  slackGroup,
  githubGroup,
  environmentsGroup,
  itGroup,
  salesGroup,
  financeGroup,
  opsGroup,
  dataGroup,
  observabilityGroup,
  hrGroup,
  varoGroup,
  ownerPagesGroup,
  targetsGroup,
  siteGroup,
];

/** For people without an account, at addresses that the application knows. */
const PUBLIC_PAGES = ["/v1/help/*"];

/** Telemetry comes with a key that opens nothing else. */
const INGEST = "/v1/obs/otlp/*";

/** Whole files come to these, over slow lines as well. */
const FILES = /^\/v1\/(chat-library\/[^/]+\/files|manage\/data\/sources\/[^/]+\/upload)$/;
const FILE_ARRIVAL_MS = 10 * 60_000;

const EXPOSED_HEADERS = "x-request-id,x-varo-provider,x-varo-model,x-varo-route,x-varo-tier";

/** Addresses for other services. Each checks a secret in the address or a signature before it makes anything of a body. */
const HOOKS = "/hooks/*";

export function createApp(services: Services): App {
  const { settings, db } = services;
  const app: App = new Hono();
  makeChangesWhole(app, db);
  app.onError(answerError);
  app.notFound((c) => answerError(failure(404, "There is nothing at this address."), c));
  app.use(onlyUnderOwnNames(settings), contextStorage());
  mountStorage(app, services);
  mountDriveLinks(app, services);
  mountHttpDoor(app, services);
  mountCanvasPages(app, services);

  app.use("*", except(["/v1/*", HOOKS], receiveBody(MAX_VISITOR_BODY)));
  for (const path of PUBLIC_PAGES) app.use(path, receiveBody(MAX_VISITOR_BODY));
  app.use(INGEST, limitBody());
  app.use(HOOKS, limitBody(), answerOnce(services));

  app.get("/health", (c) =>
    c.json({
      ok: true,
      pid: process.pid,
      ...(settings.build && { build: settings.build }),
      ...(settings.instance && { instance: settings.instance }),
    }),
  );

  // These calls carry a token and never a cookie, so any page may make them; without the token they do nothing.
  const answerPreflight = cors({ origin: "*", maxAge: 600 });
  const openToPages: MiddlewareHandler = async (c, next) => {
    if (c.req.method === "OPTIONS") return answerPreflight(c, next);
    try {
      await next();
    } finally {
      // Set before there is an answer, they would make a stream of it, which takes longer than many an answer itself.
      c.res.headers.set("access-control-allow-origin", "*");
      c.res.headers.set("access-control-expose-headers", EXPOSED_HEADERS);
    }
  };
  const [receiveFile, receiveOther] = [receiveBody(MAX_BODY, FILE_ARRIVAL_MS), receiveBody()];
  const receive: MiddlewareHandler = (c, next) =>
    (FILES.test(c.req.path) ? receiveFile : receiveOther)(c, next);
  app.use(
    "/v1/*",
    except([...PUBLIC_PAGES, INGEST], openToPages, requireToken(db, receive), answerOnce(services)),
  );
  const applicationOrigins = uiOrigins(process.env);
  app.use("/api/auth/device/*", onlyFrom(applicationOrigins), cors({ origin: applicationOrigins }));
  // Pages use a cookie: only they themselves may send their forms.
  app.use(
    "*",
    secureHeaders({
      contentSecurityPolicy: {
        defaultSrc: ["'none'"],
        scriptSrc: ["'self'"],
        styleSrc: ["'self'"],
        imgSrc: ["'self'", "data:"],
        connectSrc: ["'self'"],
        formAction: ["'self'"],
        frameAncestors: ["'none'"],
        baseUri: ["'none'"],
      },
      referrerPolicy: "same-origin",
      crossOriginResourcePolicy: false,
      strictTransportSecurity: false,
    }),
  );
  const ownOrigin = settings.publicUrl && new URL(settings.publicUrl).origin;
  const fromOwnPage = csrf({
    origin: (origin, c) => origin === new URL(c.req.url).origin || origin === ownOrigin,
  });
  const answerForms = answerFormsOnce(services);
  for (const path of ["/auth/*", "/dashboard/*", "/phone/*", "/checkout/*", "/issues/*", ...PUBLIC_PAGES])
    app.use(path, fromOwnPage, answerForms);

  for (const group of groups) group.mount(app, services);
  return app;
}

/**
 * A sign-in needs no token to begin. A site that began one could lead its visitor to the page that approves it, and
 * would then hold the tokens.
 */
function onlyFrom(origins: string[]): MiddlewareHandler {
  return async (c, next) => {
    const origin = c.req.header("origin");
    if (origin && !origins.includes(origin)) throw failure(403, "Sign in from the application itself.");
    await next();
  };
}

/**
 * A site may point its own name at this computer and so appear to the browser as the same origin.
 * While only this computer is served, only its names are answered.
 */
function onlyUnderOwnNames({ host, publicUrl }: Settings): MiddlewareHandler {
  const publicName = publicUrl && new URL(publicUrl).hostname;
  return async (c, next) => {
    const { hostname } = new URL(c.req.url);
    if (isLocalName(host) && !isLocalName(hostname) && hostname !== publicName) {
      throw failure(403, "This control plane doesn't answer under this name.");
    }
    if (isLocalName(host) && c.req.header(FRAMED_PAGE_HEADER)) return c.text(FRAMED_PAGE_REFUSAL, 403);
    await next();
  };
}
