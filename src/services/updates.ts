/** Automatic updates as the shell reports them, and when a view shows something of them. */
import type { UpdateStatus, UpdateTrack } from "../lib/bridgeTypes.ts";
import { getDesktopBridge } from "./desktopBridge.ts";

/** The shell answers with its own dialogs. */
export async function requestUpdateCheck(): Promise<void> {
  await getDesktopBridge()
    ?.update.check()
    .catch(() => {});
}

/** null outside the shell. */
export async function readUpdateTrack(): Promise<UpdateTrack | null> {
  return (
    (await getDesktopBridge()
      ?.update.getChannel()
      .catch(() => null)) ?? null
  );
}

export async function setUpdateTrack(track: UpdateTrack): Promise<void> {
  await getDesktopBridge()
    ?.update.setChannel(track)
    .catch(() => {});
}

/** Quits the application and installs the downloaded update. */
export async function requestUpdateInstall(): Promise<void> {
  await getDesktopBridge()
    ?.update.install()
    .catch(() => {});
}

export async function readUpdateStatus(): Promise<UpdateStatus | null> {
  return (
    (await getDesktopBridge()
      ?.update.getStatus()
      .catch(() => null)) ?? null
  );
}

export function subscribeUpdateStatus(listener: (status: UpdateStatus) => void): () => void {
  return getDesktopBridge()?.update.onStatus(listener) ?? (() => {});
}

/** An update under way, ready to be shown. */
export interface UpdateNotice {
  status: "available" | "downloading" | "downloaded";
  version: string;
  percent: number;
}

/**
 * Follows the update for one view: calls back with the notice to show, null for none. The checks in
 * between leave a notice as it is; an error takes it away.
 */
export function followUpdateNotice(show: (notice: UpdateNotice | null) => void): () => void {
  let heard = false;
  let version = "";
  const take = (status: UpdateStatus) => {
    if (status.status === "checking" || status.status === "up-to-date") return;
    heard = true;
    if ("version" in status) version = status.version;
    show(
      status.status === "error"
        ? null
        : { status: status.status, version, percent: "percent" in status ? status.percent : 0 },
    );
  };
  const stop = subscribeUpdateStatus(take);
  let stopped = false;
  void readUpdateStatus().then((status) => {
    if (status && !heard && !stopped) take(status);
  });
  return () => {
    stopped = true;
    stop();
  };
}
