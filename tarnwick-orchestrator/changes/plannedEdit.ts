import { readFileSync } from "node:fs";
import type { SessionEventFields } from "../../src/lib/sessionEvents.ts";
import { signOf } from "./fileState.ts";
import { idOf } from "./keptFiles.ts";

/** An edit that an agent's call is about to make, with what will be told of it. */
export interface PlannedEdit {
  /** Id of the edit, and of the event that tells of it. */
  id: string;
  file: string;
  diff: SessionEventFields<"diff">;
  /** For the model. */
  output: string;
}

/** For work that was cut off before anybody was told of the edit: the file knows. */
export function isInFile({ file, diff: { after } }: PlannedEdit): boolean {
  try {
    return !!after && after === idOf(readFileSync(file)) + signOf(after);
  } catch {
    return false;
  }
}
