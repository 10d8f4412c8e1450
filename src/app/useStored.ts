import { useEffect, useState } from "react";

type Subscribe = (listener: () => void) => () => void;

/**
 * The value of a store, followed while the component lives. Both functions must stay the same between
 * draws: use those of the store, or functions outside the component.
 */
export function useStored<T>(subscribe: Subscribe, read: () => T): T {
  const [value, setValue] = useState(read);
  useEffect(() => {
    // The store may have changed between drawing and subscribing.
    setValue(read);
    return subscribe(() => setValue(read));
  }, [subscribe, read]);
  return value;
}
