import { z } from "zod";
import { createHeardChanges } from "../../src/lib/heardChanges.ts";
import { newId } from "../shared/ids.ts";

/** Which changes of the live editors are in what they store. */
export const heard = z.record(z.string().max(60), z.number()).optional();
export type Heard = z.infer<typeof heard>;

/** As JSON. Without `added`, the item was replaced by something that no editor has seen: nobody may take theirs for newer. */
export const addHeard = (stored: string, added: Heard = { [newId("replaced")]: 1 }): string =>
  JSON.stringify(createHeardChanges(JSON.parse(stored), added).write());
