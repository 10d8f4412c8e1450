import { createListeners } from "../../lib/listeners.ts";
import type { AgentSession } from "../types.ts";

/**
 * The list of session records, newest first. Every change is made from the record as it stands at that
 * moment, so stream events and the user's operations that interleave never undo each other.
 */
export class SessionList {
  private list: AgentSession[];
  private readonly listeners = createListeners();

  constructor(initial: AgentSession[]) {
    this.list = initial;
  }

  readonly getAll = (): AgentSession[] => this.list;
  get(id: string): AgentSession | undefined {
    return this.list.find((session) => session.id === id);
  }

  add(session: AgentSession): void {
    this.replace([session, ...this.list]);
  }

  update(id: string, change: (session: AgentSession) => AgentSession): void {
    const index = this.list.findIndex((session) => session.id === id);
    const current = this.list[index];
    if (!current) return;
    const next = change(current);
    if (next === current) return;
    this.replace(this.list.with(index, next));
  }

  patch(id: string, fields: Partial<AgentSession>): void {
    this.update(id, (session) => ({ ...session, ...fields }));
  }

  /** Answers the ids that went. */
  removeWhere(test: (session: AgentSession) => boolean): string[] {
    const removed = this.list.filter(test);
    if (removed.length > 0) this.replace(this.list.filter((session) => !removed.includes(session)));
    return removed.map(({ id }) => id);
  }

  readonly subscribe = this.listeners.add;

  private replace(list: AgentSession[]): void {
    this.list = list;
    this.listeners.notify();
  }
}

/** For what is kept by prompt: `index` is the prompt's number, whatever came before it. */
export function withSlot<T>(list: readonly T[] | undefined, index: number, value: T): (T | null)[] {
  const slots: (T | null)[] = [...(list ?? [])];
  while (slots.length < index) slots.push(null);
  slots[index] = value;
  return slots;
}
