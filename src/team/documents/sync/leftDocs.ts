import { CloudError } from "../../../services/controlPlane/client.ts";
import { DocSync } from "./docSync.ts";
import { docsWithKeptChanges } from "./keptChanges.ts";

const AGAIN_MS = 5000;
const NO_POLLING_MS = 2 ** 31 - 1;
let again: ReturnType<typeof setTimeout> | undefined;
let sending: Promise<void> | null = null;

/** Colleagues wait for what was written, whether or not its writer opens the document once more. */
export function sendLeftDocs(againMs = AGAIN_MS): Promise<void> {
  sending ??= sendAll(againMs).finally(() => {
    sending = null;
  });
  return sending;
}

async function sendAll(againMs: number): Promise<void> {
  clearTimeout(again);
  const failures: unknown[] = [];
  for (const id of await docsWithKeptChanges()) {
    const sync = new DocSync(id);
    sync.onError = (error) => error !== null && failures.push(error);
    await sync.open(NO_POLLING_MS).catch(sync.onError);
    await sync.close();
  }
  // What is refused stays refused.
  const isAway = failures.some((error) => !(error instanceof CloudError) || error.status >= 500);
  if (isAway) again = setTimeout(() => void sendLeftDocs(againMs), againMs);
}
