/** The privileged shell process. */
import path from "node:path";
import { goThroughProxy } from "../system/wayOut.ts";
import { createPlatform } from "./platform/index.ts";
import { startShell } from "./shell.ts";

/** `programs` is the folder of the packed services; without it they start from their sources. */
export async function start(programs?: string): Promise<void> {
  // One forgotten background task must not take the user's terminals and windows with it.
  process.on("unhandledRejection", (error) => console.error("[shell] unhandled failure:", error));
  goThroughProxy();
  await startShell(createPlatform(), path.resolve(import.meta.dirname, ".."), programs);
}
