import { z } from "zod";
import { createHeardChanges } from "../../src/lib/heardChanges.ts";

/** Which changes of the live editors are in what they store. */
export const heard = z
  .record(z.string().max(60), z.array(z.tuple([z.number(), z.number()])).max(1000))
  .optional();
export type Heard = z.infer<typeof heard>;

/** As JSON. */
export const addHeard = (stored: string, added: Heard): string =>
  JSON.stringify(createHeardChanges(JSON.parse(stored), added).write());
