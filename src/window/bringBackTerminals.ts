import { takeOverTerminals } from "../services/terminals.ts";
import { restoreDockTerminals } from "../workbench/index.ts";
import { restoreTerminals } from "./editorLayout/terminals.ts";

/** After a reload, or a crash of the page, terminals stand where they stood, with what ran in them. */
export async function bringBackTerminals(): Promise<void> {
  const former = await takeOverTerminals();
  restoreTerminals(former);
  restoreDockTerminals(former);
}
