/*
 * Turns a request into a dashboard without a model, by comparing words. The single job reads the
 * offered metrics and the request from the prompt; up to four metrics are chosen, and each gives
 * two widgets. The same set of request words picks the metrics and then their dimensions.
 */
import { DESIGN_SYSTEM, type OfferedMetric } from "../../manage/dashboards/designer.ts";
import { readOffer } from "../../models/offerPrompt.ts";
import { type ModuleJob, PRACTICE_LABEL } from "./modules.ts";

const wordsOf = (text: string) => text.toLowerCase().match(/[a-z]{2,}/g) ?? [];

/** Metrics that share a word with the request, else all of them, as totals and over time. */
function design(metrics: readonly OfferedMetric[], request: string) {
  const words = new Set(wordsOf(request));
  const named = metrics.filter(({ label }) => wordsOf(label).some((word) => words.has(word)));
  const chosen = named.length > 0 ? named : metrics;
  return {
    title: request.slice(0, 60).trim(),
    widgets: chosen.slice(0, 4).flatMap((metric) => widgetsOf(metric, words)),
    note: PRACTICE_LABEL,
  };
}

function widgetsOf({ id, label, dimensions }: OfferedMetric, words: Set<string>) {
  // With a dimension labeled Country, "orders by country" gives a breakdown by it; without a
  // shared word the second widget is a daily series.
  const by = dimensions.find(({ label }) => wordsOf(label).some((word) => words.has(word)));
  return [
    { title: label, metric: id, kind: "number" },
    by
      ? { title: `${label} by ${by.label.toLowerCase()}`, metric: id, kind: "breakdown", dimension: by.id }
      : { title: `${label} per day`, metric: id, kind: "series" },
  ];
}

export const dashboardJobs: readonly ModuleJob[] = [
  [
    DESIGN_SYSTEM,
    ({ prompt }) => {
      const { offered, request } = readOffer<OfferedMetric>(prompt);
      return design(offered, request);
    },
  ],
];
