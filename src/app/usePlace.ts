import type { Place } from "../services/places.ts";
import { useStored } from "./useStored.ts";

/** Like `useState`, but the value stays when the module closes. */
export const usePlace = <T>(place: Place<T>): [T, (value: T) => void] => [
  useStored(place.subscribe, place.get),
  place.set,
];
