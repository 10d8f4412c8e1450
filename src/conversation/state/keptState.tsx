/**
 * View state that outlives its view.
 *
 * A row is drawn only while it is near the screen. What the user opened or typed in it must be there again
 * when it comes back, so it is kept with the thread, under the row's place in it.
 */
import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from "react";
import { useDraft } from "../../app/useDraft.ts";

interface Place {
  values: Map<string, unknown>;
  path: string;
}
const PlaceContext = createContext<Place | null>(null);

/** Around a thread, and inside it around each row. */
export function KeptStateScope({ name, children }: { name: string; children: ReactNode }) {
  const outer = useContext(PlaceContext);
  const [own] = useState(() => new Map<string, unknown>());
  const values = outer?.values ?? own;
  const path = `${outer?.path ?? ""}${name}/`;
  const place = useMemo(() => ({ values, path }), [values, path]);
  return <PlaceContext value={place}>{children}</PlaceContext>;
}

/** `useState` that finds its last value again. Outside a thread it is just that. */
export function useKeptState<T>(name: string, initial: T): [value: T, set: (next: T) => void] {
  const place = useContext(PlaceContext);
  const key = `${place?.path}${name}`;
  const [value, setValue] = useState<T>(() =>
    place?.values.has(key) ? (place.values.get(key) as T) : initial,
  );
  const set = useCallback(
    (next: T) => {
      place?.values.set(key, next);
      setValue(next);
    },
    [place, key],
  );
  return [value, set];
}

/** The same for what the user writes: that outlives the thread and the window as well. */
export function useKeptDraft<T>(name: string, initial: T): [value: T, set: (next: T) => void] {
  const [value, set] = useDraft(`${useContext(PlaceContext)?.path ?? ""}${name}`, initial);
  return [value, set];
}

/** Something that opens and closes by itself until the user decides; each change by itself ends that. */
export function useOpen(name: string, byDefault: boolean): [open: boolean, toggle: () => void] {
  const [choice, setChoice] = useKeptState<{ open: boolean; byDefault: boolean } | null>(name, null);
  const open = choice?.byDefault === byDefault ? choice.open : byDefault;
  return [open, () => setChoice({ open: !open, byDefault })];
}
