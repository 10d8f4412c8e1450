/** A pull request that somebody has asked to see from elsewhere in the window. */
import { createState } from "../../lib/createState.ts";
import { requestOpenModule } from "../../services/buses.ts";

export interface PullAddress {
  repositoryId: string;
  number: number;
}
export const shownPull = createState<{ address: PullAddress | null }>({ address: null });

/** Answers false for an address of another host. */
export function openCorePull(url: string): boolean {
  const [, repositoryId, number] = /^https?:\/\/[^/]+\/core\/([^/]+)\/pulls\/(\d+)$/.exec(url) ?? [];
  if (!repositoryId) return false;
  shownPull.set({ address: { repositoryId, number: Number(number) } });
  requestOpenModule("core");
  return true;
}
