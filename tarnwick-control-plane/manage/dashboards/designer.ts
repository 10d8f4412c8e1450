/** A dashboard from a sentence: the user's model chooses among the metrics that the user may see. */
import { z } from "zod";
import { type DashboardDraft, WIDGET_KINDS } from "../../../src/lib/manage/dashboards.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { askForRecord } from "../../models/ask.ts";
import { writeOffer } from "../../models/offerPrompt.ts";
import { listCatalog } from "./metrics.ts";

/**
 * Two to eight is what the model is asked for; the schema below is wider and accepts one to
 * twelve.
 */
export const DESIGN_SYSTEM = `You design dashboards for a workspace. Choose two to eight widgets that answer the request, from the metrics given and no others. A "number" is the total of the period, a "series" one value a day, a "breakdown" the total by one of the metric's dimensions. Say in the note, in one sentence, when something that was asked for can't be shown.`;

export interface OfferedMetric {
  id: string;
  label: string;
  dimensions: { id: string; label: string }[];
}

/**
 * Nothing is stored here: the result is a draft. Metrics and dimensions closed to the account are
 * removed before the prompt is written, so the model never reads of them.
 */
export function designDashboard(
  services: Services,
  account: Account,
  request: string,
  signal: AbortSignal,
): Promise<DashboardDraft> {
  const metrics = listCatalog(services.db, account)
    .filter(({ allowed }) => allowed)
    .map(({ id, label, dimensions }) => ({
      id,
      label,
      dimensions: dimensions.filter(({ allowed }) => allowed).map(({ id, label }) => ({ id, label })),
    }));
  // The enum holds just the offered ids, so an answer with any other metric fails. A breakdown
  // must name an offered dimension of that very metric. For a number or series, a dimension that
  // the model added needlessly is dropped instead of failing the whole answer.
  const widget = z
    .object({
      title: z.string().trim().min(1).max(200),
      metric: z.enum(metrics.map(({ id }) => id)),
      kind: z.enum(WIDGET_KINDS),
      dimension: z.string().optional(),
    })
    .refine(
      ({ metric, kind, dimension }) =>
        kind !== "breakdown" ||
        metrics.some(({ id, dimensions }) => id === metric && dimensions.some(({ id }) => id === dimension)),
      "A breakdown needs one of the dimensions of its metric.",
    )
    .transform(({ dimension, ...rest }) => ({ ...rest, ...(rest.kind === "breakdown" && { dimension }) }));
  // The optional note is where the model says what it couldn't show.
  const schema = z.object({
    title: z.string().trim().min(1).max(120),
    widgets: z.array(widget).min(1).max(12),
    note: z.string().max(1000).optional(),
  });
  return askForRecord(services, account, {
    system: DESIGN_SYSTEM,
    prompt: writeOffer(metrics, request),
    schema,
    signal,
  });
}
