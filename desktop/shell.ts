/** Puts the shell together: what happens before the host is ready, once it is, and on the way out. */
import path from "node:path";
import type { BuildSettings } from "../src/lib/buildSettings.ts";
import { LOCAL_MODEL_SERVERS } from "../src/lib/localModelServers.ts";
import { readTeamAddress } from "../src/lib/teamLink.ts";
import { createAppSchemeHandler, noteBundleUser } from "./appScheme.ts";
import { type ArtifactStore, createArtifactStore, registerArtifactProtocol } from "./artifacts.ts";
import { handle } from "./bridge.ts";
import { computeBuildSettings, readBuildTime, withBuildSettings, withControlPlane } from "./buildSettings.ts";
import {
  type ControlPlanePlace,
  createControlPlane,
  findControlPlane,
  keepTeamServer,
} from "./controlPlane.ts";
import { createCrashLimit } from "./crashRecovery.ts";
import { DEEP_LINK_SCHEME } from "./deepLink.ts";
import { registerIpc } from "./ipc/index.ts";
import { closeMail } from "./ipc/mail.ts";
import { registerOperatorIpc, stopOperator } from "./ipc/operator.ts";
import { createLaunchRequests, explainArguments } from "./launchRequests.ts";
import { createMainWindow, type MainWindow } from "./mainWindow.ts";
import { buildAppMenu } from "./menu.ts";
import { claimOrchestratorAddress, createOrchestrator } from "./orchestrator.ts";
import type { HostApp, Platform } from "./platform/types.ts";
import { registerPrompt } from "./prompt.ts";
import { noteThatItCameUp } from "./release.ts";
import { registerRemoteControl } from "./remoteControl.ts";
import { createResponsePolicy } from "./security.ts";
import { instanceOf, type ServiceAddress } from "./serviceAddress.ts";
import { createShellNotices, type ShellNotices } from "./shellNotices.ts";
import { registerTray } from "./tray.ts";
import { createUpdater } from "./updater.ts";
import { createVaroOverlay, registerOverlayIpc } from "./varoOverlay.ts";

const DEV_URL = "http://localhost:5180";
const BUNDLE_URL = "app://bundle/index.html";
/**
 * In milliseconds: an installed update is looked for once a minute, and besides that whenever the
 * application is started a second time.
 */
const UPDATE_CHECK_MS = 60_000;

/**
 * `root` is the folder that holds the UI bundle `dist` and, in a source checkout, the services; `programs` that of the
 * packed services.
 */
export async function startShell(platform: Platform, root: string, programs?: string): Promise<void> {
  const { app } = platform;
  app.setName("Tarnwick");
  // Comes before anything reads the folder: findSurroundings derives `instance` from it, so a
  // source checkout with a folder of its own also gets an instance of its own. A packaged
  // application ignores the variable.
  if (!app.isPackaged && process.env.TARNWICK_USER_DATA) {
    app.setUserDataFolder(path.resolve(process.env.TARNWICK_USER_DATA));
  }
  app.registerSchemes([
    { scheme: "app", corsEnabled: true },
    { scheme: "artifact", corsEnabled: false },
  ]);

  // Both get their real values only at the end of this function, but files, links and a second
  // start can come in while it still waits. Until then `main` is null and `lookForUpdate` does
  // nothing, so whatever uses them here has to bear that.
  let main: MainWindow | null = null;
  let lookForUpdate = () => {};
  const requests = createLaunchRequests({
    // No window yet counts as not loaded. The callbacks read `main` when they are called, as it is
    // still null when they are made.
    canDeliver: () => main?.isLoaded() ?? false,
    deliver: (command) => main?.sendMenuCommand(command),
    held: () => main?.focusMainWindow(),
  });
  requests.handleArguments(app.args);
  for (const problem of explainArguments(app.args)) console.error(problem);
  // The listeners are added before the first `await`, so that a file or link the host reports
  // during the start isn't missed. A file goes the same way as one named in the arguments.
  app.on("open-file", (file) => requests.handleArguments([file]));
  app.on("open-url", requests.handleDeepLink);

  const isFirst = await app.requestSingleInstance((args) => {
    main?.focusWindow();
    lookForUpdate();
    requests.handleArguments(args);
  });
  // Has to come before findSurroundings: a second start must not claim addresses or start services
  // beside those of the first.
  if (!isFirst) return app.quit();
  await app.whenReady();
  const surroundings = await findSurroundings(root, app, programs);
  ({ main, lookForUpdate } = runShell(platform, root, surroundings, requests.takePending));
}

/**
 * Found once before the shell runs, and changed by moveToServer when the user picks another
 * server: `settings` is changed in place and `isSafe` replaced. `build` stays as it was, and
 * `controlPlane` is read only for the first start of that service.
 */
interface Surroundings {
  /** The folder of the packed services. */
  programs: string | undefined;
  /** The settings of the build, whatever server the user has chosen. */
  build: BuildSettings;
  /** The same object for as long as the shell runs. */
  settings: BuildSettings;
  instance: string;
  orchestrator: ServiceAddress;
  controlPlane: ControlPlanePlace;
  /** Whether nobody else answers there. */
  isSafe: Promise<boolean>;
}

async function findSurroundings(root: string, app: HostApp, programs?: string): Promise<Surroundings> {
  const { isPackaged } = app;
  const instance = instanceOf(app.folder("userData"));
  // Not awaited here, so that the claim and the search for the control plane run side by side. If
  // either fails, startShell fails too.
  const claimingOrchestrator = claimOrchestratorAddress(instance);
  const build = computeBuildSettings({ root, isPackaged, env: process.env });
  const [orchestrator, controlPlane] = await Promise.all([
    claimingOrchestrator,
    findControlPlane({
      usual: build.controlPlaneBase,
      root,
      instance,
      userDataFolder: app.folder("userData"),
    }),
  ]);
  // A place may have no port. Only a plain `false` counts against the whole: `[true, undefined]`
  // gives true, `[true, false]` gives false. Nobody waits for the result here; servePages does
  // before it answers a page.
  const ports = [orchestrator.port, controlPlane.port];
  return {
    programs,
    instance,
    orchestrator,
    controlPlane,
    isSafe: Promise.all(ports.map((port) => port?.isSafe)).then((safe) => !safe.includes(false)),
    build,
    settings: withControlPlane(build, controlPlane.base, controlPlane.isOwn),
  };
}

interface RunningShell {
  main: MainWindow;
  /** Says so when another version lies where this one began. */
  lookForUpdate(): void;
}

/** Everything from the ready host to the open window. */
function runShell(
  platform: Platform,
  root: string,
  surroundings: Surroundings,
  takePendingCommands: Parameters<typeof createMainWindow>[1]["takePendingCommands"],
): RunningShell {
  const { app } = platform;
  const isMac = process.platform === "darwin";
  // Whoever serves that address gets all of the bridge, so an installed application never asks it.
  const isDev = !app.isPackaged && process.env.TARNWICK_UI_DEV === "1";
  const { settings, orchestrator } = surroundings;
  const orchestratorBase = orchestrator.base;
  const rendererUrl = isDev ? DEV_URL : BUNDLE_URL;
  const isAllowedUrl = isDev
    ? (url: string) => URL.parse(url)?.origin === DEV_URL
    : (url: string) => url.startsWith("app://");
  let isQuitting = false;

  const main = createMainWindow(platform, {
    rendererUrl,
    isAllowedUrl,
    // A function rather than the value, since the `before-quit` listener sets it long after the
    // window was set up.
    isQuitting: () => isQuitting,
    takePendingCommands,
    onLoaded: () => {
      if (app.isPackaged) noteThatItCameUp(root);
    },
    // `overlay` is declared further down, which works because the first window is created only
    // near the end of this function. On macOS the application goes on without its main window, and
    // the overlay with it; elsewhere it must not stay behind alone.
    onClosed: () => {
      if (!isMac) overlay.destroyOverlay();
    },
  });
  const { getWindow, sendMenuCommand, focusMainWindow } = main;
  // Needed before the services, which report their troubles through it.
  const notices = createShellNotices(platform, getWindow);
  const services = createServices(platform, root, surroundings, notices);
  const overlay = createVaroOverlay(platform, {
    rendererUrl,
    isAllowedUrl,
    openFullVaro: (link) =>
      sendMenuCommand(link ? { command: "show-target", arg: link } : { command: "open-module", arg: "varo" }),
  });
  const updater = createUpdater(platform, settings, getWindow);

  app.setAbout({
    name: "Tarnwick",
    version: settings.version,
    commit: settings.commit,
    credits: "Ordivex",
    copyright: settings.copyright,
  });
  // Has to be done before `main.createWindow()` below: the window's first address is one of the
  // `app` scheme unless the UI comes from the development server.
  const artifacts = servePages(platform, root, surroundings, isDev);
  registerIpc(platform, { settings, orchestratorBase, artifacts, main });
  registerPrompt(platform, getWindow);
  registerRemoteControl(platform);
  // `null` is a valid wish and is kept as no team server. Text that readTeamAddress can't read, or
  // any other kind of value, is refused before anything has changed.
  handle(platform.ipc, "server:use", async (_event, address) => {
    const team = typeof address === "string" ? readTeamAddress(address) : null;
    if (address !== null && !team) throw new Error("This isn't the address of a server.");
    // The order matters. findControlPlane gets this folder when moveToServer calls it, so the
    // choice is written first; followServer then builds the policy from the changed settings, and
    // the page is loaded again last.
    await keepTeamServer(app.folder("userData"), team);
    await services.moveToServer();
    followServer(platform, surroundings, isDev);
    overlay.destroyOverlay();
    // The settings are written into the HTML as it is served, so a cached page would still carry
    // those of the old server.
    getWindow()?.reload({ ignoreCache: true });
  });
  services.start();
  registerOverlayIpc(platform, overlay, getWindow);
  registerOperatorIpc(platform, getWindow, rendererUrl);
  updater.initUpdater();
  buildAppMenu(platform, { settings, sendMenuCommand, zoom: main.zoom, updates: updater });
  const tray = registerTray(platform, {
    sendMenuCommand,
    focusMainWindow,
    checkForUpdates: updater.checkForUpdates,
  });

  app.on("before-quit", async () => {
    // Set before the first `await`, so that whoever asks while the texts are being saved already
    // hears that the application is ending.
    isQuitting = true;
    // Nobody asked the window when a signal ends the application. The services save its files.
    await main.saveTexts();
    // All three are begun before any is waited for, and `allSettled` lets the others finish when
    // one fails.
    const ending = [services.stop(), closeMail(), updater.installOnQuit()];
    stopOperator();
    await Promise.allSettled(ending);
  });
  // Made once, outside the listener: the limit has to see all crashes of this run, and a new one
  // for each would never be reached.
  const mayComeBack = createCrashLimit("browser");
  app.on("windows-lost", (reason) => {
    if (mayComeBack(reason)) return main.createWindow();
    console.error("The browser that draws the windows ended again and again; Tarnwick ends as well.");
    app.quit(1);
  });
  main.createWindow();
  app.registerLinkHandler(DEEP_LINK_SCHEME);
  tray.buildTray(path.join(root, "dist"));
  app.on("activate", () => {
    if (!getWindow()) main.createWindow();
  });
  // Compares what lies in `root` now with the build this process started from. If the two agree
  // again, `null` takes the notice back. Telling the same text each minute is harmless, as `tell`
  // passes on changes only.
  const lookForUpdate = () => {
    const buildTime = readBuildTime(root);
    const isNew = buildTime !== "" && buildTime !== surroundings.build.buildTime;
    const text = "A new version of Tarnwick is installed. Close this one and start it again to use it.";
    notices.tell("update", isNew ? text : null, false);
  };
  // `unref` keeps this timer from holding the process open at the end.
  setInterval(lookForUpdate, UPDATE_CHECK_MS).unref();
  return { main, lookForUpdate };
}

/** Answers the pages' own addresses and watches over what they may reach. */
function servePages(
  platform: Platform,
  root: string,
  surroundings: Surroundings,
  isDev: boolean,
): ArtifactStore {
  const { settings } = surroundings;
  const bundleFolder = path.join(root, "dist");
  const artifacts = createArtifactStore();
  void noteBundleUser(bundleFolder);
  // Keeps hold of the `settings` object itself, so pages served after a move to another server get
  // the new values without a new handler.
  const readBundle = createAppSchemeHandler(bundleFolder, (html) => withBuildSettings(html, settings));
  // Reads `isSafe` anew for each request, as moveToServer replaces the promise. Pages wait until
  // it is settled; on `false` none is served and the application ends with code 1.
  platform.serveScheme("app", async (url) => {
    if (await surroundings.isSafe) return readBundle(url);
    console.error("Another program took the ports of Tarnwick's services as it started. Start it again.");
    platform.app.quit(1);
    return null;
  });
  registerArtifactProtocol(platform, artifacts, readBundle);
  followServer(platform, surroundings, isDev);
  platform.sendSchemeTo(LOCAL_MODEL_SERVERS.map(({ base }) => new URL(base).origin));
  return artifacts;
}

/** What pages may reach depends on where the account is. */
const followServer = (platform: Platform, { settings, orchestrator }: Surroundings, isDev: boolean) =>
  platform.rewriteResponseHeaders(
    createResponsePolicy({ settings, isDev, orchestratorBase: orchestrator.base }),
  );

/** The programs that run beside the shell. Nothing waits for them, and the UI looks after their health. */
function createServices(platform: Platform, root: string, surroundings: Surroundings, notices: ShellNotices) {
  const { app, ipc } = platform;
  const { settings, instance } = surroundings;
  const common = {
    root,
    programs: surroundings.programs,
    instance,
    userDataFolder: app.folder("userData"),
    expectedBuild: settings.buildTime,
  };
  const orchestrator = createOrchestrator({
    ...common,
    address: surroundings.orchestrator,
    resourcesFolder: app.folder("resources"),
    homeFolder: app.folder("home"),
    settings,
    onTrouble: (words) =>
      notices.tell("agents", words && `The service that runs your agents can't start: ${words}`),
  });
  const account = {
    ...common,
    // `null` passes through `&&` unchanged and so ends the notice. The subject differs from that
    // of the agents, so that neither service's recovery removes the other's trouble.
    onTrouble: (words: string | null) =>
      notices.tell("account", words && `The service of your account can't start: ${words}`),
  };
  let controlPlane = createControlPlane({ ...account, address: surroundings.controlPlane });

  handle(ipc, "orchestrator:setModelAuth", (_event, token) =>
    orchestrator.setModelAuth(typeof token === "string" ? token : null),
  );
  return {
    start(): void {
      void orchestrator.startOrchestrator();
      void controlPlane?.start();
    },
    /** To where the user's choice now leads. */
    async moveToServer(): Promise<void> {
      // The new server must not get the old one's token.
      await Promise.all([orchestrator.setModelAuth(null), controlPlane?.stop()]);
      // Starts from the build again: the base in `settings` is already that of the server being
      // left.
      const { build } = surroundings;
      const place = await findControlPlane({ ...common, usual: build.controlPlaneBase });
      surroundings.isSafe = place.port?.isSafe ?? Promise.resolve(true);
      // Must change the object rather than replace it, since the page handler, the updater and the
      // menu were given this very one.
      Object.assign(settings, withControlPlane(build, place.base, place.isOwn));
      controlPlane = createControlPlane({ ...account, address: place });
      void controlPlane?.start();
    },
    // Reads the variable when called, so after a move it stops the new control plane and not the
    // first.
    async stop(): Promise<void> {
      await Promise.all([orchestrator.stopOrchestrator(), controlPlane?.stop()]);
    },
  };
}
