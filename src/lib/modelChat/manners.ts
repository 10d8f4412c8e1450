import { Concessions } from "./concessions.ts";

/** What a server's answers have taught about it, for as long as this process runs. */
export interface Manners {
  concessions: Concessions;
  /** Models that have answered to the end, so that it is known how they begin. */
  known: Set<string>;
  /** Models that begin with thoughts that nothing marks. */
  startThinking: Set<string>;
  /** Models that were let speak to their end, only to learn how they begin. */
  tried: Set<string>;
  /** Where it tells of the models that are loaded; "" when it doesn't, null as long as nobody has looked. */
  loadedModels: string | null;
  /** Models that think before every word, and are too slow to complete what somebody types. */
  ponder: Set<string>;
}

export const newManners = (): Manners => ({
  concessions: new Concessions(),
  known: new Set(),
  startThinking: new Set(),
  tried: new Set(),
  loadedModels: null,
  ponder: new Set(),
});

const byAddress = new Map<string, Manners>();

export function mannersOf(address: string): Manners {
  const known = byAddress.get(address) ?? newManners();
  byAddress.set(address, known);
  return known;
}
