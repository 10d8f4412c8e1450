import { useDraft } from "../../app/useDraft.ts";
import { usePlace } from "../../app/usePlace.ts";
import type { Place } from "../../services/places.ts";

interface ServerDraft<Fields> {
  /** The fields as typed so far, else as saved. */
  fields: Fields;
  change(fields: Partial<Fields>): void;
  /** Call this when the draft has been saved. What was written meanwhile is the next change. */
  end(): void;
}

/**
 * A half-filled form about a server. It outlives the window, but for the key: drafts are stored as they are, so `keyPlace`
 * holds that only as long as the window lives.
 */
export function useServerDraft<Fields extends { key: string }>(
  of: string,
  keyPlace: Place<string>,
  saved: Fields,
): ServerDraft<Fields> {
  const [typed, write] = useDraft<Partial<Fields>>(of, {});
  const [key, setKey] = usePlace(keyPlace);
  return {
    fields: { ...saved, ...typed, key },
    change({ key: newKey, ...others }) {
      if (newKey !== undefined) setKey(newKey);
      if (Object.keys(others).length > 0) write((now) => ({ ...now, ...others }));
    },
    end() {
      write({});
      if (keyPlace.get() === key) setKey("");
    },
  };
}
