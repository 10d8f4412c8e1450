import { useState } from "react";
import { NEWEST, withEarlier } from "../../lib/newest.ts";

/** How many of a long list are asked for. `about` says which list: another one begins with its newest again. */
export function useNewest(about: string | undefined) {
  const [asked, setAsked] = useState({ about, newest: NEWEST });
  const newest = asked.about === about ? asked.newest : NEWEST;
  return { newest, showEarlier: () => setAsked({ about, newest: withEarlier(newest) }) };
}
