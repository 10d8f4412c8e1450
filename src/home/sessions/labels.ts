/*
 * Turns a session's folder, machine and time of creation into short texts for display.
 */
import type { SessionHead } from "../../agents/types.ts";
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { isMac } from "../../lib/keyNames.ts";
import { baseName } from "../../lib/paths.ts";
import { relativeAge } from "./activity.ts";
import { sessionEnvironment } from "./checkout.ts";

/** "" for a session that began without an open folder. */
export const rootFolderName = ({ workspaceRoot }: Pick<SessionHead, "workspaceRoot">): string =>
  workspaceRoot ? baseName(workspaceRoot) : "";

/**
 * Cloud is decided first, then a host in the folder's address; only without either is it the
 * machine at hand.
 */
export function machineLabel(session: SessionHead): string {
  if (sessionEnvironment(session) === "cloud") return "Cloud sandbox";
  const host = hostOfFolder(session.workspaceRoot ?? "");
  if (host) return host;
  return isMac() ? "This Mac" : "This computer";
}

/**
 * An age of "5m" gives "Created 5m ago"; under a minute "now" needs its own wording.
 */
export function createdText(time: number): string {
  const age = relativeAge(time);
  return age === "now" ? "Created just now" : `Created ${age} ago`;
}
