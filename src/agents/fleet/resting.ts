/** Lets conversations rest that nobody looks at: all of them together may be gigabytes. */
import { isBusy } from "../session/record.ts";
import { layToRest } from "../storage/sessionFiles.ts";
import type { SessionList } from "./sessionList.ts";

/** Long enough for whatever the user may still want to take back. */
const REST_AFTER_MS = 5 * 60_000;
const LOOK_EVERY_MS = 60_000;

export function createResting(sessions: SessionList) {
  const shown = new Map<string, number>();
  /** When each open session was last shown or at work, as far as anybody has looked. */
  const usedAt = new Map<string, number>();
  /** React holds on to what it drew the time before the last: only with another record the events are gone. */
  const toRenew = new Set<string>();

  function look(): void {
    const now = Date.now();
    for (const session of sessions.getAll()) {
      const { id } = session;
      if (!session.events) {
        if (toRenew.delete(id)) sessions.update(id, () => layToRest(session) ?? session);
        continue;
      }
      if (isBusy(session) || shown.has(id) || !usedAt.has(id)) usedAt.set(id, now);
      if (now - (usedAt.get(id) ?? now) < REST_AFTER_MS) continue;
      const resting = layToRest(session);
      if (!resting) continue;
      usedAt.delete(id);
      toRenew.add(id);
      sessions.update(id, () => resting);
    }
  }
  const timer = setInterval(look, LOOK_EVERY_MS);

  return {
    show(id: string) {
      shown.set(id, (shown.get(id) ?? 0) + 1);
      let isShown = true;
      const hide = () => {
        if (!isShown) return;
        isShown = false;
        const left = (shown.get(id) ?? 1) - 1;
        if (left > 0) shown.set(id, left);
        else shown.delete(id);
        usedAt.set(id, Date.now());
      };
      return { opened: sessions.open(id), hide };
    },
    dispose: () => clearInterval(timer),
  };
}
