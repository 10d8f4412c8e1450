/** Who is writing where. Nobody says that they stopped, so it is forgotten after a while. */

export const TYPING_TTL_MS = 6000;

export interface TypingTracker {
  saw(channelId: string, userId: string, name: string, now?: number): void;
  /** Whoever has posted writes no more. */
  stop(channelId: string, userId: string): void;
  /** In the order in which they began. */
  names(channelId: string, now?: number): string[];
}

export function createTypingTracker(): TypingTracker {
  const channels = new Map<string, Map<string, { name: string; at: number }>>();
  return {
    saw(channelId, userId, name, now = Date.now()) {
      const people = channels.get(channelId) ?? new Map();
      channels.set(channelId, people.set(userId, { name, at: now }));
    },
    stop: (channelId, userId) => void channels.get(channelId)?.delete(userId),
    names(channelId, now = Date.now()) {
      const people = channels.get(channelId) ?? new Map();
      for (const [id, { at }] of people) if (now - at > TYPING_TTL_MS) people.delete(id);
      return [...people.values()].map(({ name }) => name);
    },
  };
}

export function typingText([first, second, ...more]: readonly string[]): string {
  if (!first) return "";
  if (!second) return `${first} is typing…`;
  return more.length > 0 ? "Several people are typing…" : `${first} and ${second} are typing…`;
}
