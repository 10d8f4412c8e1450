import { pathToFileURL } from "node:url";
import { extractWWWAuthenticateParams, UnauthorizedError } from "@modelcontextprotocol/sdk/client/auth.js";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { SSEClientTransport, SseError } from "@modelcontextprotocol/sdk/client/sse.js";
import { getDefaultEnvironment } from "@modelcontextprotocol/sdk/client/stdio.js";
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import {
  type CallToolResult,
  ElicitRequestSchema,
  ErrorCode,
  ListRootsRequestSchema,
  McpError,
  type Prompt,
  type ReadResourceResult,
  type Resource,
  type ResourceTemplate,
  type Tool as ServerTool,
  ToolListChangedNotificationSchema,
  ToolSchema,
} from "@modelcontextprotocol/sdk/types.js";
import { z } from "zod";
import { isRecord } from "../../src/lib/isRecord.ts";
import type { McpServerDef } from "../../src/lib/mcp/config.ts";
import { mcpTransport } from "../../src/lib/mcp/launch.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { McpServerState } from "../../src/lib/orchestratorApi.ts";
import type { ElicitSchema } from "../../src/lib/sessionEvents.ts";
import { wayOutOf } from "../../system/childEnv.ts";
import { patientFetch } from "../../system/wayOut.ts";
import type { FormAnswer } from "../agent/tool.ts";
import { type Ask, tellingBreaks } from "./brokenAnswers.ts";
import { ProgramTransport } from "./programTransport.ts";
import type { Refusal, SignIn } from "./signIn.ts";

const START_MS = 60_000;
/** npx, uvx and docker first fetch what they run, and would begin anew if they were ended meanwhile. */
const INSTALL_MS = 10 * 60_000;
/** A program that waits for connections from the web never answers here. */
const STILL_SILENT = "no answer yet: it may be installing, or be a web server, which is added by its url";
const CALL_MS = 30 * 60_000;
/** An agent may be at work in a folder that is no longer open, and come back to what it has opened. */
const HELD_WORK_FACTOR = 4;

export interface ServerCall {
  signal: AbortSignal;
  /** Asks the user on behalf of the server. */
  fillForm: (message: string, schema: ElicitSchema) => Promise<FormAnswer>;
}

/** A list that the server may not have. */
async function listAll<T>(
  page: (cursor?: string) => Promise<{ items: T[]; next?: string | null | undefined }>,
): Promise<T[]> {
  const all: T[] = [];
  let cursor: string | undefined;
  do {
    const { items, next } = await page(cursor);
    all.push(...items);
    cursor = next ?? undefined;
  } while (cursor);
  return all;
}

const toolPage = z.object({ tools: z.array(z.unknown()), nextCursor: z.string().nullish() });

/** One faulty tool takes none of the others away; what only lacks its type is no fault. */
function readTool(tool: unknown): ServerTool[] {
  if (!isRecord(tool)) return [];
  const { inputSchema, name, title, description, annotations, execution } = tool;
  // Such a tool can only be called in a way that no agent here knows.
  if (isRecord(execution) && execution.taskSupport === "required") return [];
  const input = { properties: {}, ...(isRecord(inputSchema) && inputSchema), type: "object" };
  const read = ToolSchema.safeParse({ name, title, description, annotations, inputSchema: input });
  return read.success ? [read.data] : [];
}

/** The user is signed in, but not for this request. */
class FurtherPermission extends Error {}

function isUnauthorized(error: unknown): boolean {
  if (error instanceof UnauthorizedError || error instanceof FurtherPermission) return true;
  return (error instanceof StreamableHTTPError || error instanceof SseError) && error.code === 401;
}

/**
 * A web server that has forgotten the session answers 404, many 400, each in words of its own. What is wrong with a call
 * itself comes as an ordinary answer.
 */
const isLostSession = (error: unknown): boolean =>
  error instanceof StreamableHTTPError && (error.code === 404 || error.code === 400);

const hasFailedThere = (error: unknown): boolean =>
  (error instanceof StreamableHTTPError || error instanceof SseError) && (error.code ?? 0) >= 400;

/** What the programs belong to that most servers are started with. */
const BELONGS_TO: Record<string, string> = { npx: "Node.js", uvx: "uv", docker: "Docker" };

function missingProgram(command: string): string {
  const owner = BELONGS_TO[command];
  return `The program ${command} can't be started: is it installed?${owner ? ` It comes with ${owner}.` : ""}`;
}

/**
 * The library sends the definition's headers along when it asks the provider of a sign-in, whom the server names: they
 * may hold a key, and are for the server alone.
 */
const keepFromOthers =
  (headers: Record<string, string>, { host }: URL): Ask =>
  (url, init) => {
    // A tool may work for long without a word.
    if (new URL(url).host === host) return patientFetch(url, init ?? {});
    const kept = new Headers(init?.headers);
    for (const [name, value] of new Headers(headers)) if (kept.get(name) === value) kept.delete(name);
    return fetch(url, { ...init, headers: kept });
  };

/**
 * Asks once more when the sign-in has run out. The library would renew it for each request by itself, and those that
 * come second would lose it for all.
 */
const renewing =
  (signIn: SignIn, ask: Ask): Ask =>
  async (url, init) => {
    const reply = await ask(url, init);
    const sent = new Headers(init?.headers);
    const [, token] = /^Bearer (.+)$/.exec(sent.get("authorization") ?? "") ?? [];
    const next = reply.status === 401 && token ? await signIn.renewed(token, reply) : null;
    if (!next) return reply;
    await reply.body?.cancel();
    sent.set("authorization", `Bearer ${next}`);
    return ask(url, { ...init, headers: sent });
  };

/** Behind its reason a program may list all the places where it has looked, and each step that led there. */
const MOST_COMPLAINED = 8000;

/** Programs mostly end with where their log lies; the reason stands further up, npm's below its codes. */
function mainComplaint(text: string): string | undefined {
  const lines = text.trim().split("\n");
  // Above the error, Node.js prints the line of code that threw it, with a mark below.
  const isCode = (index: number) => /^\s*\^+\s*$/.test(lines[index + 1] ?? "");
  const isReason = (line: string, index: number) =>
    /error\b/i.test(line) &&
    !/complete log|^npm error (code|errno|syscall|path) /i.test(line) &&
    !isCode(index);
  return lines.find(isReason) ?? lines.at(-1);
}

/** Where no server is, a web page often answers, and all of it stands in the error. */
const withoutPage = (text: string): string =>
  text.replace(/<(!doctype|html)[\s\S]*/i, (page) => {
    const title = /<title>([^<]+)/i.exec(page)?.[1]?.trim();
    return title ? `a web page, “${title}”` : "a web page";
  });

/** One running or remote server, as it is set up for one folder. */
export class McpConnection {
  readonly #def: McpServerDef;
  readonly #root: string;
  readonly #startFolder: string;
  /** Asked at every start: a server that rests may have been changed by a branch. */
  readonly #mayStart: () => Promise<boolean>;
  /** Brings the stored credentials; null when there are none. */
  #signIn: SignIn | null;
  /** Leaves out the secrets that the server was given. */
  readonly hide: (text: string) => string;
  readonly #calls = new Set<ServerCall>();
  #client: Client | null = null;
  #complaints = "";
  #isClosed = false;
  #isInstalled: boolean;
  state: McpServerState = "connecting";
  error = "";
  tools: ServerTool[] = [];
  prompts: Prompt[] = [];
  resources: Resource[] = [];
  resourceTemplates: ResourceTemplate[] = [];
  /** The latest try to connect; what comes of earlier ones counts no more. */
  #attempt = 0;
  #settled: Promise<void>;
  /** Requests on their way. */
  #asked = 0;
  #usedAt = Date.now();
  /** A tool may have opened or started something in the running server: a browser, a login, a program. */
  #mayHoldWork = false;
  /** What the server said when it last wanted a sign-in. */
  refusal: Refusal | undefined;
  /** Something went wrong beside the requests: a web server may have been started anew, with other tools. */
  #isInDoubt = false;

  constructor(
    def: McpServerDef,
    root: string,
    startFolder: string,
    mayStart: () => Promise<boolean>,
    signIn: SignIn | null,
    hide = (text: string) => text,
  ) {
    this.#def = def;
    this.#isInstalled = mcpTransport(def) !== "stdio";
    this.#root = root;
    this.#startFolder = startFolder;
    this.#mayStart = mayStart;
    this.#signIn = signIn;
    this.hide = hide;
    this.#settled = this.#start();
  }

  /** Settles when the server is ready or can't be used. */
  async settled(): Promise<void> {
    let waited: Promise<void> | undefined;
    while (waited !== this.#settled) {
      waited = this.#settled;
      await waited;
    }
  }

  /**
   * One that failed gets another chance; whoever holds the connection goes on with it. A web server changes without a
   * word to those who are not connected.
   */
  tryAgain(): void {
    if (this.#isClosed) return;
    if (this.state === "failed") this.#settled = this.#start();
    if (this.state !== "ready" || mcpTransport(this.#def) === "stdio") return;
    const client = this.#client;
    if (!client) this.#settled = this.#start();
    else if (this.#isInDoubt && this.#asked === 0) this.#settled = this.#lookAgain(client);
  }

  async #lookAgain(client: Client): Promise<void> {
    this.#isInDoubt = false;
    try {
      await this.#readTools(client);
    } catch {
      if (this.#client !== client) return;
      this.#leave(client);
      await this.#start();
    }
  }

  /** The user has signed in or out. */
  signIn(signIn: SignIn | null): void {
    this.#signIn = signIn;
    this.restart();
  }

  /** Whoever holds the connection goes on with it. */
  restart(): void {
    if (this.#isClosed) return;
    this.#drop();
    this.#settled = this.#start();
  }

  /** Somebody may need it soon. */
  touch(): void {
    this.#usedAt = Date.now();
  }

  /**
   * Ends a server that nobody has used for so long; the next request starts it again. What tools have opened in it
   * stays for as long as the user has its folder open, and for a good while after.
   */
  restAfter(ms: number, lastShown: number): void {
    const client = this.#client;
    const end = this.#mayHoldWork
      ? Math.max(this.#usedAt, lastShown) + HELD_WORK_FACTOR * ms
      : this.#usedAt + ms;
    if (this.state !== "ready" || !client || this.#asked > 0 || Date.now() < end) return;
    this.#leave(client);
  }

  /**
   * The next request connects anew. A stream of events that was cut needs that too: the library opens it again, but the
   * server takes it for a stranger's, who has never introduced himself.
   */
  #leave(client: Client): void {
    this.#client = null;
    void client.close().catch(() => {});
  }

  get #patienceMs(): number {
    return this.#isInstalled ? START_MS : INSTALL_MS;
  }

  #start(): Promise<void> {
    const attempt = ++this.#attempt;
    this.state = "connecting";
    this.error = "";
    this.#complaints = "";
    const late = setTimeout(() => {
      if (attempt === this.#attempt) this.error = this.#withComplaint(STILL_SILENT);
    }, START_MS).unref();
    return this.#connect()
      .catch((error: unknown) => this.#connectAsStranger(error, attempt))
      .catch((error: unknown) => {
        if (attempt === this.#attempt) this.#fail(error);
      })
      .finally(() => clearTimeout(late));
  }

  /** Some servers fail at a sign-in that they have forgotten, instead of refusing it. */
  async #connectAsStranger(failure: unknown, attempt: number): Promise<void> {
    const signIn = this.#signIn;
    if (!signIn || isUnauthorized(failure) || !hasFailedThere(failure) || attempt !== this.#attempt)
      throw failure;
    this.#signIn = null;
    await this.#connect().catch(async (error: unknown) => {
      if (attempt !== this.#attempt) throw failure;
      if (isUnauthorized(error)) {
        await signIn.invalidateCredentials("all");
        throw error;
      }
      this.#signIn = signIn;
      throw failure;
    });
  }

  /** Notes what is wanted where the server refuses a request. */
  #heed(reply: Response): void {
    if (reply.status !== 401 && reply.status !== 403) return;
    const { resourceMetadataUrl, scope, error } = extractWWWAuthenticateParams(reply);
    if (resourceMetadataUrl || scope) this.refusal = { resourceMetadataUrl, scope };
    if (reply.status === 403 && error === "insufficient_scope")
      throw new FurtherPermission("It wants a further permission.");
  }

  #withComplaint(reason: string): string {
    return this.hide([reason, mainComplaint(this.#complaints)].filter(Boolean).join(" — "));
  }

  #drop(): void {
    this.tools = [];
    const client = this.#client;
    this.#client = null;
    void client?.close().catch(() => {});
  }

  /**
   * One request to the server. A server that was started anew since knows nothing of this connection: then the
   * request goes out once more on a new one.
   */
  async #request<T>(ask: (client: Client) => Promise<T>): Promise<T> {
    this.#asked++;
    try {
      return await this.#askOnceMore(ask);
    } finally {
      this.#asked--;
      this.touch();
    }
  }

  async #askOnceMore<T>(ask: (client: Client) => Promise<T>): Promise<T> {
    this.tryAgain();
    const isResting = this.state === "ready" && !this.#client && !this.#isClosed;
    if (isResting) this.#settled = this.#start();
    await this.settled();
    const client = this.#client;
    if (!client) throw new Error(this.#unusable());
    try {
      return await ask(client);
    } catch (error) {
      if (error instanceof FurtherPermission) {
        // What the user is signed in for goes on.
        this.state = "needs_auth";
        throw new Error(
          "This needs a further permission: the user has to sign in to the server again, under Connect. Its other tools go on.",
        );
      }
      if (isUnauthorized(error)) {
        this.#fail(error);
        throw new Error(this.#unusable());
      }
      // It has ended in the middle of the call, and may have said why.
      if (this.state === "failed" && !this.#client) throw new Error(this.#unusable());
      if (!isLostSession(error) || this.#isClosed) throw error;
      // Of several calls that find out at once, the first connects.
      if (this.#client === client) {
        this.#leave(client);
        this.#settled = this.#start();
      }
      await this.settled();
      if (!this.#client) throw new Error(this.#unusable());
      return ask(this.#client);
    }
  }

  #unusable(): string {
    if (this.state === "needs_auth") return "The server wants the user to sign in again, under Connect.";
    return this.error || "The server isn't connected.";
  }

  async callTool(name: string, args: Record<string, unknown>, call: ServerCall): Promise<CallToolResult> {
    this.#calls.add(call);
    try {
      const options = { signal: call.signal, timeout: CALL_MS, resetTimeoutOnProgress: true };
      return await this.#request(async (client) => {
        this.#mayHoldWork = true;
        return (await client.callTool({ name, arguments: args }, undefined, options)) as CallToolResult;
      });
    } finally {
      this.#calls.delete(call);
    }
  }

  /** What stands at an address of the server's. */
  async readResource(uri: string, signal: AbortSignal): Promise<ReadResourceResult["contents"]> {
    return (await this.#request((client) => client.readResource({ uri }, { signal }))).contents;
  }

  async promptText(name: string, args: Record<string, string>): Promise<string> {
    const { messages } = await this.#request((client) => client.getPrompt({ name, arguments: args }));
    return messages
      .map(({ content }) => {
        if (content.type === "text") return content.text;
        return content.type === "resource" && "text" in content.resource ? content.resource.text : "";
      })
      .filter(Boolean)
      .join("\n\n");
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await this.#client?.close().catch(() => {});
  }

  async #connect(): Promise<void> {
    const client = new Client(
      { name: "tarnwick", version: "1" },
      { capabilities: { roots: {}, elicitation: { form: {} } } },
    );
    this.#answerServer(client);
    // Kept at once, so that closing also ends a server that is still starting.
    this.#client = client;
    this.#mayHoldWork = false;
    this.#isInDoubt = false;
    if (!(await this.#mayStart()))
      throw new Error("Its program has changed since you agreed to it. Switch it on again under Connect.");
    if (this.#client !== client || this.#isClosed) return;
    await client.connect(this.#transport(client), { timeout: this.#patienceMs });
    this.#isInstalled = true;
    client.onclose = () => {
      if (this.#isClosed || this.#client !== client) return;
      const { tools } = this;
      this.#fail(new Error("The server has ended."));
      // Whichever an agent uses next starts it again.
      this.tools = tools;
    };
    client.onerror = (error) => {
      if (this.#client !== client) return;
      if (error instanceof SseError) this.#leave(client);
      else this.#isInDoubt = true;
    };
    const offers = client.getServerCapabilities() ?? {};
    await this.#readTools(client);
    client.setNotificationHandler(ToolListChangedNotificationSchema, () => this.#readTools(client));
    // Many servers promise lists that they don't know. What they do know must not be lost with them.
    const orNone = <T>(list: Promise<T[]>) =>
      list.catch((error: unknown) => {
        if (error instanceof McpError && error.code === ErrorCode.MethodNotFound) return [];
        throw error;
      });
    if (offers.prompts) this.prompts = await orNone(client.listPrompts().then(({ prompts }) => prompts));
    if (offers.resources) {
      this.resources = await orNone(client.listResources().then(({ resources }) => resources));
      this.resourceTemplates = await client.listResourceTemplates().then(
        (reply) => reply.resourceTemplates,
        () => [],
      );
    }
    if (this.#client !== client) return;
    this.state = "ready";
    this.error = "";
  }

  async #readTools(client: Client): Promise<void> {
    if (!client.getServerCapabilities()?.tools) return;
    this.tools = await listAll(async (cursor) => {
      const page = await client.request({ method: "tools/list", params: { cursor } }, toolPage);
      return { items: page.tools.flatMap(readTool), next: page.nextCursor };
    });
  }

  #answerServer(client: Client): void {
    client.setRequestHandler(ListRootsRequestSchema, () => ({
      roots: [{ uri: pathToFileURL(this.#root).href }],
    }));
    client.setRequestHandler(ElicitRequestSchema, async ({ params }) => {
      // The protocol doesn't tell which call a question belongs to; the latest is the one at work.
      const call = [...this.#calls].at(-1);
      if (!call || !("requestedSchema" in params)) return { action: "cancel" };
      const answer = await call.fillForm(params.message, params.requestedSchema as ElicitSchema);
      const content = (answer.content ?? {}) as Record<string, string | number | boolean>;
      return { action: answer.action, ...(answer.action === "accept" && { content }) };
    });
  }

  #transport(client: Client): Transport {
    const { command = "", args = [], env = {}, url = "", headers = {} } = this.#def;
    const kind = mcpTransport(this.#def);
    if (kind === "stdio") {
      // Only the plain part of the environment: what else a server needs, its definition names.
      const full = { ...getDefaultEnvironment(), ...wayOutOf(process.env), ...env };
      return new ProgramTransport({
        command,
        args,
        env: full,
        cwd: this.#startFolder,
        onComplaint: (text) => {
          this.#complaints = (this.#complaints + text).slice(-MOST_COMPLAINED);
        },
      });
    }
    const address = new URL(url);
    const askServer = keepFromOthers(headers, address);
    const ask: Ask = async (url, init) => {
      const reply = await askServer(url, init);
      if (String(url) === address.href) this.#heed(reply);
      return reply;
    };
    // A token that the definition itself names isn't the sign-in's.
    const renewable = new Headers(headers).has("authorization") ? null : this.#signIn;
    const options = {
      requestInit: { headers },
      fetch: tellingBreaks(renewable ? renewing(renewable, ask) : ask, () => {
        if (this.#asked > 0 && this.#client === client) this.#leave(client);
      }),
      ...(this.#signIn && { authProvider: this.#signIn }),
    };
    // Their types leave an optional member undefined where the interface forbids it.
    return (
      kind === "sse"
        ? new SSEClientTransport(address, options)
        : new StreamableHTTPClientTransport(address, options)
    ) as Transport;
  }

  #fail(error: unknown): void {
    const isSignIn = isUnauthorized(error);
    this.state = isSignIn ? "needs_auth" : "failed";
    const isMissing = (error as NodeJS.ErrnoException | null)?.syscall?.startsWith("spawn");
    const isSilent = error instanceof McpError && error.code === ErrorCode.RequestTimeout;
    const reason = isMissing
      ? missingProgram(this.#def.command ?? "")
      : isSilent
        ? `it didn't answer within ${this.#patienceMs / 1000} s`
        : withoutPage(messageOf(error));
    this.error = isSignIn ? "" : this.#withComplaint(reason);
    this.#drop();
  }
}
