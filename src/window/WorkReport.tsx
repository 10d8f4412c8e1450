/*
 * Draws nothing; it collects counts of busy agents, running commands and unkept texts, along with
 * the page's running command lines, and sends them together to the desktop bridge when one
 * changes. Without a bridge nothing is sent.
 */
import { useEffect } from "react";
import { useFleet } from "../agents/index.ts";
import { isBusy } from "../agents/session/record.ts";
import { countUnkeptTexts, onUnsavedTextsChange } from "../app/documents/unsavedTexts.ts";
import { useStored } from "../app/useStored.ts";
import { getDesktopBridge } from "../services/desktopBridge.ts";
import { countRunningCommands, onCommandRunsChanged } from "../services/userCommands.ts";
import { getPageCommands, onPageCommandsChange } from "../workbench/index.ts";

/** Tells the shell what is at work, so that it asks before it closes. */
export function WorkReport() {
  const agents = useFleet().agents.filter(isBusy).length;
  const commands = useStored(onCommandRunsChanged, countRunningCommands);
  const { running } = useStored(onPageCommandsChange, getPageCommands);
  const texts = useStored(onUnsavedTextsChange, countUnkeptTexts);
  useEffect(() => {
    // Mapped inside the effect because `map` makes a new array each time; as a dependency it would
    // send a report after every render.
    const pageCommands = running.map(({ line }) => line);
    getDesktopBridge()?.window.setWork({ agents, commands, pageCommands, texts });
  }, [agents, commands, running, texts]);
  return null;
}
