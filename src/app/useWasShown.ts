import { useState } from "react";

/** Whether it has been on the screen yet: what takes long to load comes then, and stays. */
export function useWasShown(shown: boolean): boolean {
  const [wasShown, setWasShown] = useState(shown);
  if (shown && !wasShown) setWasShown(true);
  return wasShown;
}
