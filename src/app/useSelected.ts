import { useSyncExternalStore } from "react";
import type { State } from "../lib/createState.ts";

/** A part of a state, drawn anew only when that part changes. `select` answers the same object while it is the same. */
export const useSelected = <T, S>(
  { subscribe, get }: Pick<State<T>, "subscribe" | "get">,
  select: (value: T) => S,
): S => useSyncExternalStore(subscribe, () => select(get()));
