import { z } from "zod";
import { createHeardChanges } from "../../src/lib/heardChanges.ts";

/**
 * Which changes of the live editors are in what they store. "heard" of earlier versions had another form: neither they
 * nor this one may refuse the other's work for it.
 */
export const heard_spans = z
  .record(z.string().max(60), z.array(z.tuple([z.number(), z.number()])).max(1000))
  .optional();
export type Heard = z.infer<typeof heard_spans>;

/** As JSON. */
export const addHeard = (stored: string, added: Heard): string =>
  JSON.stringify(createHeardChanges(JSON.parse(stored), added).write());
