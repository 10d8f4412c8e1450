import { mkdir, stat } from "node:fs/promises";
import path from "node:path";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import type { McpServerDef } from "../../src/lib/mcp/config.ts";
import { mcpLaunchText, mcpSecretNames, mcpTransport } from "../../src/lib/mcp/launch.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { McpServerStatus } from "../../src/lib/orchestratorApi.ts";
import type { SafeStorage } from "../../system/safeStorage.ts";
import type { Tool } from "../agent/tool.ts";
import { RequestError } from "../requestError.ts";
import { secretHider } from "../secretForms.ts";
import { isInside } from "../workspace/roots.ts";
import { userEnvironment } from "../workspace/shell.ts";
import { agentTool, resourceTool, withOwnNames } from "./agentTools.ts";
import type { McpConnection } from "./connection.ts";
import { expandDefinition, expandText, MissingSecret, type ReferenceSources } from "./references.ts";
import { readSecrets, SecretVault } from "./secrets.ts";
import { type ConfiguredServer, listUnreadFiles, loadServers } from "./serverConfig.ts";
import { ServerSwitches } from "./serverSwitches.ts";
import type { SignIn } from "./signIn.ts";

/** Most folders have no server, and loading what talks to them held up each agent's start. */
const loadConnection = () => import("./connection.ts");
const loadSignIn = () => import("./signIn.ts");

export interface McpOptions {
  dataDir: string;
  /** File with the user's secrets; "" for none. */
  secretsFile: string;
  /** Opens the user's secrets. */
  userStorage: SafeStorage;
  /** Keeps what the service itself must remember. */
  ownStorage: SafeStorage;
  /** Where providers send the user back to. */
  redirectUrl: () => string;
  /** After so long without use a server ends until it is needed again. Default: 15 minutes. */
  restAfterMs?: number;
  /** How often servers are looked for that may end. */
  lookEveryMs?: number;
  /** When the user has last had the folder open. Default: it always is. */
  lastShown?: (folder: string) => number;
}

interface RunningServer {
  root: string;
  name: string;
  /** The definition it was started with. */
  text: string;
  def: McpServerDef;
  connection: McpConnection;
  /** Why an agent has waited long for it, in vain: it comes up beside the work. */
  lateBecause?: string | undefined;
  /** Tells the folder from a later one in its place. */
  folder: string | null;
}

/** What an agent's start asks the user about servers. */
export interface ServerQuestions {
  /** Whether one that came with the folder may run. */
  mayStart(name: string, def: McpServerDef): Promise<boolean>;
  /** Answers whether the user has signed in; false to go on without the server. */
  awaitSignIn(name: string): Promise<boolean>;
  /** The agent goes on without the tools of some servers, and this is why. Called for every message. */
  tellMissing(servers: string, reason: string): void;
}

/** How long an agent's start waits for a server that is still starting; the next ones don't wait for it. */
const AGENT_WAIT_MS = 5000;
/** One that fails so soon is waited for each time: perhaps the user has started it since. */
const QUICK_MS = 1000;
const SIGN_IN_MS = 15 * 60_000;
/** How long a server may outlive its folder, or its place in the files that name it. */
const LOOK_MS = 5000;
const REST_MS = 15 * 60_000;

async function folderId(root: string): Promise<string | null> {
  const found = await stat(root).catch(() => null);
  // A new folder often gets the number of one that has just gone.
  return found && `${found.dev} ${found.ino} ${found.birthtimeMs}`;
}

function statusOf(
  { name, def }: ConfiguredServer,
  state: Partial<McpServerStatus>,
  connection?: McpConnection,
) {
  const tools = (connection?.tools ?? []).filter((tool) => !def.disabledTools?.includes(tool.name));
  const qualified = (tool: { name: string }) => `${name}__${tool.name}`;
  const titles = tools.flatMap((tool) => {
    const title = tool.title ?? tool.annotations?.title;
    return title ? [[qualified(tool), title]] : [];
  });
  return {
    name,
    state: connection?.state ?? "failed",
    ...(connection?.error && { error: connection.error }),
    tool_count: tools.length,
    tools: tools.map(qualified),
    tool_titles: Object.fromEntries(titles),
    tool_remote: Object.fromEntries(tools.map((tool) => [qualified(tool), tool.name])),
    prompts: connection?.prompts ?? [],
    resources: connection?.resources ?? [],
    resource_templates: connection?.resourceTemplates ?? [],
    ...state,
  } as McpServerStatus;
}

/** Runs the MCP servers that are configured for each folder. */
export class McpRuntime {
  readonly #options: McpOptions;
  readonly #switches: ServerSwitches;
  readonly #vault: SecretVault;
  /** By folder and server name. */
  readonly #running = new Map<string, RunningServer>();
  /** Servers that the user does without, until they have signed in after all. */
  readonly #notSignedIn = new Set<string>();
  readonly #signIns = new Map<string, { signIn: SignIn; name: string; url: string }>();
  #looking: ReturnType<typeof setInterval> | undefined;

  constructor(options: McpOptions) {
    this.#options = options;
    this.#switches = new ServerSwitches(path.join(options.dataDir, "mcp-servers.json"));
    this.#vault = new SecretVault(path.join(options.dataDir, "mcp-sign-ins.json"), options.ownStorage);
  }

  async list(root: string): Promise<McpServerStatus[]> {
    const servers = await loadServers(root);
    await this.#dropUnwanted(root);
    return Promise.all(servers.map((server) => this.#status(server, root)));
  }

  /** `agreed`: what the user has seen of a server that came with the folder, as `mcpLaunchText` writes it. */
  async turn(name: string, root: string, on: boolean, agreed?: string): Promise<McpServerStatus[]> {
    const server = await this.#find(name, root);
    if (on && agreed !== undefined) {
      if (agreed !== mcpLaunchText(server.def))
        throw new RequestError(409, `The definition of ${name} has changed meanwhile. Look at it again.`);
      await this.#switches.accept(server, root);
    }
    await this.#switches.turn(server, root, on);
    // As far as the switch reaches: agents' own copies of the folder lie in it.
    const isMeant = (running: RunningServer) => running.name === name && isInside(root, running.root);
    const keys = [...this.#running].flatMap(([key, running]) => (isMeant(running) ? [key] : []));
    await Promise.all(keys.map((key) => this.#stopKey(key)));
    return this.list(root);
  }

  /** Starts everything anew that may run, after the user has changed the files. */
  async reload(root: string): Promise<McpServerStatus[]> {
    const concerned = () =>
      [...this.#running.values()].filter((running) => projectOf(running.root) === projectOf(root));
    for (const place of new Set(concerned().map((running) => running.root))) await this.#dropUnwanted(place);
    for (const running of concerned()) {
      running.lateBecause = undefined;
      running.connection.restart();
    }
    return this.list(root);
  }

  async promptText(
    name: string,
    prompt: string,
    args: Record<string, string>,
    root: string,
  ): Promise<string> {
    const connection = await this.#connection(await this.#find(name, root), root);
    await connection?.settled();
    if (connection?.state !== "ready") throw new RequestError(409, `The server ${name} isn't ready.`);
    return connection.promptText(prompt, args);
  }

  /** What an agent may use in a folder. Asks about servers that came with it; one that is refused stays off. */
  async agentTools(root: string, questions: ServerQuestions): Promise<Tool[]> {
    const servers = await loadServers(root);
    await this.#dropUnwanted(root);
    for (const file of await listUnreadFiles(root))
      questions.tellMissing(`the MCP servers in ${file}`, "The file isn't valid, or in conflict.");
    for (const server of servers.filter(({ fault }) => !fault))
      await this.#switches.decide(server, root, () => questions.mayStart(server.name, server.def));
    await Promise.all(
      servers.map(async (server) => {
        const running = this.#running.get(this.#key(root, server.name));
        running?.connection.tryAgain();
        running?.connection.touch();
        let connection = await this.#settledConnection(server, root, questions);
        while (connection?.state === "needs_auth" && (await this.#hasSignedIn(server, root, questions)))
          connection = await this.#settledConnection(server, root, questions);
      }),
    );
    return this.toolsNow(root);
  }

  /** Of the servers that run for a folder: they come, change their tools and are switched off while agents work. */
  toolsNow(root: string): Tool[] {
    const tools = [...this.#running.values()]
      .filter((running) => running.root === root)
      // Servers keep a request's beginning only when it is the same each time.
      .sort((a, b) => (a.name < b.name ? -1 : 1))
      .flatMap(({ name, def, connection: ready }) => {
        const tools = ready.tools
          .filter((tool) => !def.disabledTools?.includes(tool.name))
          .map((tool) => agentTool(name, tool, ready));
        const hasResources = ready.resources.length + ready.resourceTemplates.length > 0;
        const isTaken = ready.tools.some(({ name }) => name === "read_resource");
        return hasResources && !isTaken ? [...tools, resourceTool(name, ready)] : tools;
      });
    return withOwnNames(tools);
  }

  async #settledConnection(
    server: ConfiguredServer,
    root: string,
    questions: ServerQuestions,
  ): Promise<McpConnection | null> {
    const tellMissing = (reason: string) => questions.tellMissing(`the MCP server ${server.name}`, reason);
    if (server.fault && (await this.#switches.state(server, root)) !== "off") tellMissing(server.fault);
    const connection = await this.#connection(server, root).catch((error: unknown) => {
      tellMissing(messageOf(error));
      return null;
    });
    const running = this.#running.get(this.#key(root, server.name));
    if (!connection || !running) return connection;
    const started = Date.now();
    if (!running.lateBecause) {
      const patience = new Promise((resolve) => setTimeout(resolve, AGENT_WAIT_MS).unref());
      await Promise.race([connection.settled(), patience]);
    }
    const { state, error } = connection;
    const reasons: Partial<Record<McpServerStatus["state"], string>> = {
      failed: error || "it has failed",
      connecting: running.lateBecause ?? "it is still starting",
    };
    const reason = reasons[state];
    const hasDelayed = running.lateBecause !== undefined || Date.now() - started > QUICK_MS;
    running.lateBecause = hasDelayed ? reason : undefined;
    if (reason) tellMissing(reason);
    return connection;
  }

  async #hasSignedIn({ name }: ConfiguredServer, root: string, questions: ServerQuestions): Promise<boolean> {
    const key = this.#key(projectOf(root), name);
    if (this.#notSignedIn.has(key)) return false;
    const isDone = await questions.awaitSignIn(name);
    if (!isDone) this.#notSignedIn.add(key);
    return isDone;
  }

  /** Gives the address where the user signs in. `port`: where the user's browser finds this service. */
  async authorize(name: string, root: string, clientSecret?: string, port?: string): Promise<string> {
    const server = await this.#find(name, root);
    if (mcpTransport(server.def) === "stdio")
      throw new RequestError(400, `${name} runs here and needs no sign-in.`);
    if (!(await this.#switches.isAccepted(server, root)))
      throw new RequestError(403, `${name} came with this folder. Switch it on first.`);
    const def = expandDefinition(server.def, await this.#sources(root, server.def));
    const signIn = await this.#signIn(name, def, root, clientSecret, port);
    const address = await signIn.begin(this.#running.get(this.#key(root, name))?.connection.refusal);
    const state = signIn.state();
    this.#signIns.set(state, { signIn, name, url: def.url ?? "" });
    setTimeout(() => this.#signIns.delete(state), SIGN_IN_MS).unref();
    return address;
  }

  /** The user comes back from the provider. */
  async finishSignIn(state: string, code: string): Promise<void> {
    const waiting = this.#signIns.get(state);
    if (!waiting) throw new RequestError(400, "This sign-in is no longer waited for. Start it again.");
    this.#signIns.delete(state);
    await waiting.signIn.complete(code);
    for (const key of this.#notSignedIn) if (key.endsWith(`\n${waiting.name}`)) this.#notSignedIn.delete(key);
    await this.#signInAgain(waiting.name, waiting.url);
  }

  /** The credentials of a server belong to the user: they count in every folder. */
  async #signInAgain(name: string, url: string): Promise<void> {
    const concerned = [...this.#running.values()].filter(
      (running) => running.name === name && running.def.url === url,
    );
    for (const { def, root, connection } of concerned) {
      const signIn = await this.#signIn(name, def, root);
      connection.signIn((await signIn.tokens()) ? signIn : null);
    }
  }

  async signOut(name: string, root: string): Promise<McpServerStatus[]> {
    const { def } = await this.#find(name, root);
    const { url = "" } = expandDefinition(def, await this.#sources(root, def));
    const { Credential } = await loadSignIn();
    await new Credential(this.#vault, name, url).remove();
    await this.#signInAgain(name, url);
    return this.list(root);
  }

  async stopAll(): Promise<void> {
    clearInterval(this.#looking);
    await Promise.all([...this.#running.keys()].map((key) => this.#stopKey(key)));
  }

  async #status(server: ConfiguredServer, root: string): Promise<McpServerStatus> {
    if (server.fault) return statusOf(server, { state: "failed", error: server.fault });
    if ((await this.#switches.state(server, root)) !== "on") {
      const needs_consent = !(await this.#switches.isAccepted(server, root));
      return statusOf(server, { state: "disabled", ...(needs_consent && { needs_consent }) });
    }
    try {
      return statusOf(server, {}, (await this.#connection(server, root)) ?? undefined);
    } catch (error) {
      const state = error instanceof MissingSecret ? "missing_secret" : "failed";
      return statusOf(server, { state, error: messageOf(error) });
    }
  }

  /** The server's connection, started when there is none; null when it is switched off. */
  async #connection(server: ConfiguredServer, root: string): Promise<McpConnection | null> {
    if (server.fault || (await this.#switches.state(server, root)) !== "on") return null;
    const key = this.#key(root, server.name);
    const sources = await this.#sources(root, server.def);
    const written = expandDefinition(server.def, sources);
    const def = { ...written, args: written.args?.map((arg) => (arg === "." ? root : arg)) };
    const { disabledTools: _, ...started } = def;
    const text = JSON.stringify(started);
    const signIn = await this.#signIn(server.name, def, root);
    const isSignedIn = mcpTransport(def) !== "stdio" && (await signIn.tokens()) !== undefined;
    const folder = await folderId(root);
    const startFolder = server.isFromProject ? root : await this.#emptyFolder();
    const { McpConnection } = await loadConnection();
    // Looked up after the last wait: two requests at once must not start two.
    const running = this.#running.get(key);
    if (running?.text === text) {
      running.def = def;
      return running.connection;
    }
    void running?.connection.close();
    const mayStart = () => this.#switches.isAccepted(server, root);
    const secrets = mcpSecretNames(server.def).map((name) => ({ value: sources.secret(name) ?? "" }));
    const connection = new McpConnection(
      def,
      root,
      startFolder,
      mayStart,
      isSignedIn ? signIn : null,
      secretHider(secrets),
    );
    this.#running.set(key, { root, name: server.name, text, def, connection, folder });
    this.#looking ??= setInterval(
      () => void this.#endNeedless(),
      this.#options.lookEveryMs ?? LOOK_MS,
    ).unref();
    return connection;
  }

  /**
   * Where the user's own servers start. In an opened folder, npx and its like would take that folder's programs and
   * settings for the server's, and nobody has agreed to those. The server is told the folder, and `${workspaceFolder}`
   * names it.
   */
  async #emptyFolder(): Promise<string> {
    const folder = path.join(this.#options.dataDir, "mcp-start");
    await mkdir(folder, { recursive: true });
    return folder;
  }

  /** Folders go in many ways: agents' copies are put away, the user deletes them or takes a server out of a file. */
  async #endNeedless(): Promise<void> {
    const { restAfterMs = REST_MS, lastShown = Date.now } = this.#options;
    for (const { root, connection } of this.#running.values())
      connection.restAfter(restAfterMs, lastShown(root));
    for (const root of new Set([...this.#running.values()].map((running) => running.root))) {
      const folder = await folderId(root);
      for (const [key, running] of this.#running)
        if (running.root === root && running.folder !== folder) void this.#stopKey(key);
      if (folder) await this.#dropUnwanted(root);
    }
    if (this.#running.size > 0) return;
    clearInterval(this.#looking);
    this.#looking = undefined;
  }

  async #signIn(
    name: string,
    def: McpServerDef,
    root: string,
    clientSecret?: string,
    port?: string,
  ): Promise<SignIn> {
    const { Credential, SignIn } = await loadSignIn();
    const redirectUrl = this.#options.redirectUrl();
    return new SignIn({
      def,
      credential: new Credential(this.#vault, name, def.url ?? ""),
      redirectUrl: port ? redirectUrl.replace(/:\d+/, `:${port}`) : redirectUrl,
      clientSecret: clientSecret ?? (await this.#clientSecret(def, root)),
    });
  }

  async #clientSecret(def: McpServerDef, root: string): Promise<string | undefined> {
    try {
      return (
        def.auth?.CLIENT_SECRET &&
        expandText(def.auth.CLIENT_SECRET, await this.#sources(root, { auth: def.auth }))
      );
    } catch {
      return undefined;
    }
  }

  async #sources(root: string, def: McpServerDef): Promise<ReferenceSources> {
    const { secretsFile, userStorage } = this.#options;
    const secrets = await readSecrets(secretsFile, userStorage, mcpSecretNames(def));
    return {
      root,
      // Not the service's own variables: a definition may send what it names anywhere.
      env: userEnvironment(),
      secret: (name) => secrets.get(name) ?? null,
    };
  }

  async #find(name: string, root: string): Promise<ConfiguredServer> {
    const server = (await loadServers(root)).find((candidate) => candidate.name === name);
    if (!server) throw new RequestError(404, `No MCP server is named ${name}.`);
    return server;
  }

  /** The files no longer name them, or say that they are off. */
  async #dropUnwanted(root: string): Promise<void> {
    if ((await listUnreadFiles(root)).length > 0) return;
    const kept = new Set<string>();
    for (const server of await loadServers(root))
      if (!(await this.#switches.isOff(server, root))) kept.add(this.#key(root, server.name));
    for (const key of this.#running.keys()) {
      if (key.startsWith(this.#key(root, "")) && !kept.has(key)) void this.#stopKey(key);
    }
  }

  #key(root: string, name: string): string {
    return `${root}\n${name}`;
  }

  async #stopKey(key: string): Promise<void> {
    const running = this.#running.get(key);
    this.#running.delete(key);
    await running?.connection.close();
  }
}
