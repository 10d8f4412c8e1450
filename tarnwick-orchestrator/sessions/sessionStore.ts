import { cpSync, existsSync, mkdirSync } from "node:fs";
import { readdir, rm, stat } from "node:fs/promises";
import path from "node:path";
import type { ContinueRequest, CopyRequest, SessionSpec } from "../../src/lib/orchestratorApi.ts";
import type { HistoryStep } from "../agent/history.ts";
import { textsFolder } from "../agent/longTexts.ts";
import { RequestError } from "../requestError.ts";
import type { WorkspaceRoots } from "../workspace/roots.ts";
import { newRecord, Session } from "./session.ts";
import type { SessionRecord } from "./sessionRecord.ts";
import type { AgentServices } from "./turnScope.ts";

const KEPT_DAYS = 60;
const KEPT_IN_MEMORY = 50;

/** All sessions: those in memory, and earlier ones on disk, which come back when somebody asks for them. */
export class SessionStore {
  readonly #folder: string;
  readonly #services: AgentServices;
  readonly #roots: WorkspaceRoots;
  readonly #sessions = new Map<string, Session>();
  /** Names that somebody asked for in vain. */
  readonly #missed = new Set<string>();
  #isStopping = false;

  constructor(folder: string, services: AgentServices, roots: WorkspaceRoots) {
    this.#folder = folder;
    this.#services = services;
    this.#roots = roots;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // What commands had done when they were cut off is told before anybody else can change files.
    for (const id of services.changes.cutOwners) this.#find(id);
  }

  async create(spec: SessionSpec): Promise<Session> {
    const known = spec.id && this.#find(spec.id);
    if (known) return known;
    this.#expectOpen(spec.id);
    const root = this.#roots.resolve(spec.root);
    const extraRoots = (spec.extra_roots ?? []).map((extra) => this.#roots.resolve(extra));
    const session = this.#add(
      Session.create(this.#services, this.#folder, newRecord(spec, root, extraRoots)),
    );
    await session.start(spec);
    return session;
  }

  get(id: string): Session {
    const session = this.#find(id);
    if (session) return session;
    this.#missed.add(id);
    throw new RequestError(404, "session not found");
  }

  get areAtRest(): boolean {
    return [...this.#sessions.values()].every(({ isIdle }) => isIdle);
  }

  #find(id: string): Session | null {
    const known = this.#sessions.get(id);
    if (known) return known;
    const earlier = /^[\w-]+$/.test(id) ? Session.reopen(this.#services, path.join(this.#folder, id)) : null;
    return earlier && this.#add(earlier);
  }

  /** What comes while the service ends would be cut off at once: its sender keeps it for the next process. */
  #expectOpen(message: string | undefined): void {
    // The message's sender was told that it never came, and has sent it anew under another name.
    if (message && this.#missed.has(message)) throw new RequestError(409, "This message was given up.");
    if (this.#isStopping) throw new RequestError(503, "The agent service is ending.");
  }

  async continue(id: string, request: ContinueRequest): Promise<Session> {
    const session = this.get(id);
    const taker = request.id && (session.messageId === request.id ? session : this.#find(request.id));
    if (taker) return taker;
    this.#expectOpen(request.id);
    // An agent's own copy of a project is often removed when its work is done.
    if (!existsSync(session.root))
      throw new RequestError(410, `The folder doesn't exist any more: ${session.root}`);
    return session.continue(request, (record, earlier) => this.#branch(id, record, earlier));
  }

  /**
   * Another session with all that was said in this one, but for the prompt that is still at work; or only with what
   * was said `before` a prompt.
   */
  async copy(id: string, copyId: string, { without, before }: Omit<CopyRequest, "id">): Promise<void> {
    if (this.#find(copyId)) return;
    const session = this.get(id);
    const history = before ? session.historyBefore(before) : session.settledHistory(without);
    // An empty copy would pass for one that knows the thread, of which this session has only the last part.
    if (!history?.add?.length) throw new RequestError(404, "This session knows nothing of what came before.");
    const record = { ...session.settledRecord(), id: copyId, messageId: undefined };
    await this.#branch(id, record, history).save();
  }

  /** Makes a session out of the one called `id`, with the long texts that the history names. */
  #branch(id: string, record: SessionRecord, history: HistoryStep): Session {
    const [from = "", to = ""] = [id, record.id].map((name) => textsFolder(path.join(this.#folder, name)));
    if (existsSync(from)) cpSync(from, to, { recursive: true });
    return this.#add(Session.create(this.#services, this.#folder, record, history));
  }

  /** Commands that agents have left running, and that end with the service. */
  leftRunning(folder?: string): string[] {
    return [...this.#sessions.values()].flatMap((session) => session.leftRunning(folder));
  }

  /** Stops what agents have left running in a folder that is to go. */
  stopLeft(folder: string): void {
    for (const session of this.#sessions.values()) session.stopLeft(folder);
  }

  /** Takes an answer that names its card, but not the session. */
  resolveCard(card: string, kind: string, decision: unknown): boolean {
    return [...this.#sessions.values()].some((session) => session.resolveCard(card, kind, decision));
  }

  async removeOld(): Promise<void> {
    const oldest = Date.now() - KEPT_DAYS * 24 * 60 * 60_000;
    for (const name of await readdir(this.#folder)) {
      const folder = path.join(this.#folder, name);
      const used = await stat(path.join(folder, "session.json")).catch(() => null);
      if (used && used.mtimeMs < oldest && !this.#sessions.has(name))
        await rm(folder, { recursive: true, force: true });
    }
  }

  async stop(): Promise<void> {
    this.#isStopping = true;
    await Promise.all([...this.#sessions.values()].map((session) => session.stop()));
  }

  #add(session: Session): Session {
    for (const [id, earlier] of this.#sessions) {
      if (this.#sessions.size < KEPT_IN_MEMORY) break;
      if (earlier.isIdle) this.#sessions.delete(id);
    }
    this.#sessions.set(session.id, session);
    return session;
  }
}
