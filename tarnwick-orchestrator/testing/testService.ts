/*
 * Starts the service inside the test's own process, on temporary folders and a free port, and
 * gives a client that speaks to it over HTTP and WebSocket. The client creates sessions by request
 * and follows them by stream. A stream gathers all events it receives, so a test can wait for one
 * that is still to come or find one that has already passed.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import WebSocket from "ws";
import type { SessionSpec } from "../../src/lib/orchestratorApi.ts";
import type { SessionEvent, SessionEventOf, SessionEventType } from "../../src/lib/sessionEvents.ts";
import { type ServiceClock, startService } from "../service.ts";
import { readSettings } from "../settings.ts";

export interface TestFolders {
  base: string;
  root: string;
  data: string;
  remove: () => void;
}

export function testFolders(): TestFolders {
  const base = mkdtempSync(path.join(tmpdir(), "orchestrator-"));
  const [root, data] = ["work", "data"].map((name) => path.join(base, name)) as [string, string];
  // Only the work folder is created; the data folder is just a path at first.
  mkdirSync(root);
  return { base, root, data, remove: () => rmSync(base, { recursive: true, force: true }) };
}

export interface StreamReader {
  events: SessionEvent[];
  /** Every message as it came. */
  lines: string[];
  closed: Promise<void>;
  /** The first event of a kind that fits, also one that came before. */
  next: <T extends SessionEventType>(
    type: T,
    fits?: (event: SessionEventOf<T>) => boolean,
  ) => Promise<SessionEventOf<T>>;
  close: () => void;
}

/**
 * The filter alone doesn't narrow the type, hence the cast.
 */
export const ofType = <T extends SessionEventType>(events: readonly SessionEvent[], type: T) =>
  events.filter((event) => event.type === type) as SessionEventOf<T>[];

/** Talks to a service as the application does. */
export class TestClient {
  readonly base: string;

  constructor(port: number) {
    this.base = `http://127.0.0.1:${port}`;
  }

  get(address: string): Promise<Response> {
    return fetch(this.base + address);
  }

  /**
   * What init holds replaces the values above it whole: headers given there drop the content type.
   * Without a body neither header nor body is sent, while null goes out as JSON.
   */
  send(address: string, body?: unknown, init: RequestInit = {}): Promise<Response> {
    return fetch(this.base + address, {
      method: "POST",
      ...(body !== undefined && {
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
      }),
      ...init,
    });
  }

  /**
   * A body makes it a POST, none a GET. A status outside 200 to 299 throws, with the answer's text
   * in the message.
   */
  async json<T>(address: string, body?: unknown): Promise<T> {
    const response = await (body === undefined ? this.get(address) : this.send(address, body));
    if (!response.ok) throw new Error(`${response.status} ${await response.text()}`);
    return (await response.json()) as T;
  }

  /**
   * Names the folder to the service before asking for a session in it. Fields of spec replace the
   * defaults whole, so agents given there take the place of the "main" one.
   */
  async createSession(goal: string, root: string, spec: Partial<SessionSpec> = {}): Promise<string> {
    await this.send("/v1/workspace/roots", { root });
    const agent = { key: "main", name: "Composer", role: "worker", goal, depends_on: [], mode: "build" };
    const { session_id } = await this.json<{ session_id: string }>("/v1/orchestrator/sessions", {
      goal,
      agents: [agent],
      max_concurrency: 1,
      root,
      allow: [],
      deny: [],
      spend_chunk_usd: 0,
      model_class: "test-model",
      ...spec,
    });
    return session_id;
  }

  stream(id: string): StreamReader {
    const socket = new WebSocket(`${this.base.replace("http", "ws")}/v1/orchestrator/sessions/${id}/stream`);
    const events: SessionEvent[] = [];
    const lines: string[] = [];
    const waiting = new Set<() => void>();
    socket.on("message", (data) => {
      lines.push(String(data));
      events.push(JSON.parse(String(data)) as SessionEvent);
      // Checks that succeed remove themselves from the set during this loop, which a Set allows.
      for (const check of waiting) check();
    });
    // Without a listener an "error" event would be thrown. A failed connection also emits "close",
    // so waiting callers still learn of it.
    socket.on("error", () => {});
    const closed = new Promise<void>((resolve) => socket.on("close", () => resolve()));
    const next: StreamReader["next"] = (type, fits = () => true) =>
      new Promise((resolve, reject) => {
        const check = () => {
          const found = events.find(
            (event) => event.type === type && fits(event as SessionEventOf<typeof type>),
          );
          if (!found) return;
          waiting.delete(check);
          resolve(found as SessionEventOf<typeof type>);
        };
        // Added before the first run, so that a check that succeeds at once can take itself out
        // again.
        waiting.add(check);
        check();
        // Does nothing if the event was found. On a stream that has already closed, the check
        // above still comes first, so earlier events can be found even then.
        void closed.then(() =>
          reject(new Error(`The stream ended without ${type}: ${lines.slice(-3).join("\n")}`)),
        );
      });
    return { events, lines, closed, next, close: () => socket.close() };
  }

  /** Waits for the end of the running prompt and gives its events. */
  async finish(id: string): Promise<SessionEvent[]> {
    // Nothing here closes the socket, so this waits until the service does or the connection
    // breaks.
    const stream = this.stream(id);
    await stream.closed;
    return stream.events;
  }
}

export async function startTestService(
  folders: TestFolders,
  modelsUrl = "http://127.0.0.1:1",
  clock: Partial<ServiceClock> = {},
  modelsToken = "",
): Promise<{ client: TestClient; stop: () => Promise<void> }> {
  // Goes through the same reading of the environment as a real start. PORT counts only together
  // with BIND_ADDR, and 0 lets the system choose a free port, which the client learns from the
  // running service.
  const settings = readSettings({
    PORT: "0",
    BIND_ADDR: "127.0.0.1",
    TARNWICK_WORKSPACE_ROOT: folders.root,
    TARNWICK_ORCH_DATA: folders.data,
    OSTREL_MODELS_URL: modelsUrl,
    OSTREL_MODELS_TOKEN: modelsToken,
  });
  // The short first retry keeps tests of failing models quick; values in clock take precedence.
  const service = await startService(settings, { keepAliveMs: 30_000, firstRetryMs: 20, ...clock });
  return { client: new TestClient(service.port), stop: service.stop };
}
