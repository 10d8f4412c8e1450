/*
 * Answers the triage prompt by counting instead of judging. It takes the text titled "Error logs",
 * groups its lines by service and reports the service with the most lines.
 */
import { TRIAGE_SYSTEM } from "../../manage/observability/triage.ts";
import type { ModuleJob } from "./modules.ts";

export const observabilityJobs: readonly ModuleJob[] = [
  [
    TRIAGE_SYSTEM,
    ({ data }) => {
      const lines =
        data
          .find(({ title }) => title === "Error logs")
          ?.text.split("\n")
          .filter(Boolean) ?? [];
      if (lines.length === 0) return "No errors were logged in the last hour.";
      // "time level service: message"
      const services = Map.groupBy(lines, (line) => line.split(" ")[2]?.replace(/:$/, "") ?? "");
      // The sort is stable, so on a tie the service seen first in the log wins.
      const [service = "", own = []] = [...services].sort(([, a], [, b]) => b.length - a.length)[0] ?? [];
      // Groups keep the log's order, so this is the newest error only if the log lists the newest
      // first.
      const latest = own[0]?.split(" ").slice(3).join(" ");
      return `${own.length} of the latest ${lines.length} errors come from ${service}. The newest says: ${latest}`;
    },
  ],
];
