/** What the organisation says of the servers that are declared here, for every place that lists or switches them. */
import { recordOf } from "../../lib/isRecord.ts";
import { createLocalStore } from "../localStore.ts";

export type OrgVerdict = "blocked" | "required";

/** By the servers' names; one that isn't listed is free. */
const store = createLocalStore<Record<string, OrgVerdict>>({
  key: "tarnwick.mcp.orgVerdicts",
  read: (stored) => recordOf(stored) as Record<string, OrgVerdict>,
});
export const orgVerdictOf = (name: string): OrgVerdict | undefined => store.get()[name];
export const saveOrgVerdicts = (verdicts: Record<string, OrgVerdict>): void => {
  if (JSON.stringify(verdicts) !== JSON.stringify(store.get())) store.set(verdicts);
};

/** Stands beside the server's state, which alone would look like the user's own choice. */
export function orgVerdictText(name: string, isOff: boolean): string {
  const verdict = orgVerdictOf(name);
  if (verdict === "blocked") return "blocked by your organization";
  if (verdict !== "required") return "";
  return isOff
    ? "required by your organization: switch it on to look at it and agree"
    : "required by your organization";
}
