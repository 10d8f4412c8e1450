/** The way into Connect from elsewhere in the window. */
import type { MarketplaceFilter } from "../conversation/state/types.ts";
import { createListeners } from "../lib/listeners.ts";
import { requestOpenModule } from "../services/buses.ts";

let filter: MarketplaceFilter = {};
const listeners = createListeners();
export const getMarketplaceFilter = (): MarketplaceFilter => filter;
export const onMarketplaceFilter = listeners.add;

export function setMarketplaceFilter(next: MarketplaceFilter): void {
  filter = next;
  listeners.notify();
}

/** The next visit begins with what is installed. */
export const forgetMarketplaceQuery = (): void => setMarketplaceFilter({ kind: filter.kind });

/** `filter`: what the marketplace shows once the user opens it. */
export function openConnect(next: MarketplaceFilter = {}): void {
  setMarketplaceFilter(next);
  requestOpenModule("connect");
}
