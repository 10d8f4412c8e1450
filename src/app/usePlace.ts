import type { Place } from "../services/places.ts";
import { useStored } from "./useStored.ts";

/** As `useState`, for a place that stays when the module closes. */
export const usePlace = <T>(place: Place<T>): [T, (value: T) => void] => [
  useStored(place.subscribe, place.get),
  place.set,
];
