import { readFileSync } from "node:fs";
import type { SessionEventFields } from "../../src/lib/sessionEvents.ts";
import { signOf } from "./fileState.ts";
import { idOf } from "./keptFiles.ts";

/** An edit that an agent's call is about to make, with what will be told of it. */
export interface PlannedEdit {
  file: string;
  diff: SessionEventFields<"diff">;
  /** For the model. */
  output: string;
}

/** For work that was cut off between an edit and the note that it is done: the file knows. */
export function wasMade({ file, diff: { after } }: PlannedEdit): boolean {
  try {
    return !!after && after === idOf(readFileSync(file)) + signOf(after);
  } catch {
    return false;
  }
}
