import { createListeners } from "../../lib/listeners.ts";
import { readEvents, wake } from "../storage/sessionFiles.ts";
import type { AgentSession, ListedSession, SessionHead } from "../types.ts";

/**
 * The list of session records, newest first. Every change is made from the record as it stands at that
 * moment, so stream events and the user's operations that interleave never undo each other.
 */
export class SessionList {
  private list: ListedSession[];
  /** What the user can still bring back. */
  private deleted: readonly AgentSession[] = [];
  private readonly opening = new Map<string, Promise<void>>();
  private readonly listeners = createListeners();

  constructor(initial: ListedSession[]) {
    this.list = initial;
  }

  readonly getAll = (): ListedSession[] => this.list;
  get(id: string): ListedSession | undefined {
    return this.list.find((session) => session.id === id);
  }

  /** For what is at work or was just opened. */
  getOpen(id: string): AgentSession | undefined {
    const session = this.get(id);
    return session?.events ? session : undefined;
  }

  add(session: AgentSession): void {
    this.replace([session, ...this.list]);
  }

  /** With its events, which the disk may have to give; null when the session is gone. */
  async open(id: string): Promise<AgentSession | null> {
    for (;;) {
      const session = this.get(id);
      if (!session || session.events) return session ?? null;
      const opening = this.opening.get(id) ?? this.readEvents(id);
      this.opening.set(id, opening);
      await opening.finally(() => this.opening.delete(id));
    }
  }

  private async readEvents(id: string): Promise<void> {
    const events = await readEvents(id);
    this.update(id, (session) => (session.events ? session : wake(session, events)));
  }

  /** Changes a session with its events: at once, or as soon as the disk has given them. */
  updateOpen(id: string, change: (session: AgentSession) => AgentSession): void {
    const session = this.get(id);
    if (session?.events) this.update(id, () => change(session));
    else if (session)
      this.open(id).then(
        () => this.updateOpen(id, change),
        (error: unknown) => console.warn("[sessions]", error),
      );
  }

  update(id: string, change: (session: ListedSession) => ListedSession): void {
    const index = this.list.findIndex((session) => session.id === id);
    const current = this.list[index];
    if (!current) return;
    const next = change(current);
    if (next === current) return;
    this.replace(this.list.with(index, next));
  }

  /** Only an open session can be at work. */
  patch(id: string, fields: Partial<Omit<SessionHead, "status">>): void {
    this.update(id, (session) => ({ ...session, ...fields }));
  }

  /** Answers the ids that went. */
  removeWhere(test: (session: ListedSession) => boolean): string[] {
    const removed = this.list.filter(test);
    if (removed.length > 0) this.replace(this.list.filter((session) => !removed.includes(session)));
    return removed.map(({ id }) => id);
  }

  /** Until it is forgotten, what belongs to it stays, as if it were archived. */
  delete(session: AgentSession): void {
    this.deleted = [...this.deleted, { ...session, archived: true }];
    this.removeWhere(({ id }) => id === session.id);
  }

  bringBack(session: AgentSession): void {
    this.deleted = this.deleted.filter(({ id }) => id !== session.id);
    this.replace([...this.list, session].toSorted((a, b) => b.createdAt - a.createdAt));
  }

  forget(id: string): void {
    this.deleted = this.deleted.filter((session) => session.id !== id);
    this.listeners.notify();
  }

  readonly getWithDeleted = (): ListedSession[] => [...this.list, ...this.deleted];

  readonly subscribe = this.listeners.add;

  private replace(list: ListedSession[]): void {
    this.list = list;
    this.listeners.notify();
  }
}

/** Puts a value into a list with one slot per prompt: `index` is the prompt's number. */
export function withSlot<T>(list: readonly T[] | undefined, index: number, value: T): (T | null)[] {
  const slots: (T | null)[] = [...(list ?? [])];
  while (slots.length < index) slots.push(null);
  slots[index] = value;
  return slots;
}
