/*
 * Keeps what is installed in one folder as React state and lets the user install or remove items.
 * A toggle takes its direction from the last state read, asks for consent where that is due, makes
 * the change and then reads the folder again, so the state shown comes from a fresh read and not
 * from a guess. Changes in the workspace lead to the same read. A failure becomes one problem
 * text, and a map by item id tells which work is still going on.
 */
import { useCallback, useEffect, useState } from "react";
import { confirmCommand, confirmServer } from "../../app/mcp/consent.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { awaitMcpReadyOrAuthorize } from "../../services/mcp/index.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { lookUponChanges } from "../../services/workspace/index.ts";
import { type ListedItem, mustBeSeen } from "../catalog/marketplace.ts";
import { canInstall } from "../install/folder.ts";
import {
  hookOf,
  type Installed,
  installItem,
  isInstalled,
  NOTHING_INSTALLED,
  readInstalled,
  uninstallItem,
} from "../install/install.ts";

export interface Installs {
  root: string;
  installed: Installed;
  /** What is being done with which items, by their ids: an item has its files before it is all there. */
  busy: ReadonlyMap<string, "Installing…" | "Removing…">;
  problem: string;
  clearProblem(): void;
  /** Installs the item, or removes it when the folder has it. Asks the user where that is due. */
  toggle(item: ListedItem): Promise<void>;
}

/** A new server that wants a sign-in gets it at once; later its page offers it. */
async function offerSignIn(name: string, root: string): Promise<void> {
  // A failed wait counts as having no address, so the install that came before it is not reported
  // as a problem.
  const address = await awaitMcpReadyOrAuthorize(name, root).catch(() => null);
  if (address) await openExternalUrl(address);
}

/** Whatever runs commands or gets secrets is shown first. */
async function agreesToInstall(item: ListedItem): Promise<boolean> {
  const { name, mcp, kind } = item;
  // A server that need not be seen falls through to the next check, which agrees without a dialog
  // unless the item is a hook.
  if (mcp && mustBeSeen(item)) return confirmServer(`Install ${name}?`, mcp.def, "Install");
  if (kind !== "hook") return true;
  const { event, hook } = hookOf(item);
  return confirmCommand(
    `Install the hook “${name}”?`,
    `It runs this on your computer at ${event}:`,
    String(hook.command ?? hook.prompt ?? ""),
  );
}

const agreesToRemove = (item: ListedItem): Promise<boolean> =>
  confirmAction({
    title: `Remove ${item.name}?`,
    message: "It is taken out of this folder, with what was changed in it by hand.",
    confirmLabel: "Remove",
    danger: true,
  });

export function useInstalls(root: string): Installs {
  const [installed, setInstalled] = useState(NOTHING_INSTALLED);
  const [busy, setBusy] = useState<Installs["busy"]>(new Map());
  const [problem, setProblem] = useState("");
  // Turns a failed read into an empty state, so load doesn't reject and toggle can await it
  // without a catch.
  const load = useCallback(
    () => readInstalled(root).then(setInstalled, () => setInstalled(NOTHING_INSTALLED)),
    [root],
  );
  useEffect(() => {
    void load();
    return lookUponChanges(load);
  }, [load]);
  const change = async (item: ListedItem) => {
    if (!canInstall(root))
      throw new Error("Open a folder on this computer first: installs go into its files.");
    if (isInstalled(item, installed)) {
      if (await agreesToRemove(item)) await uninstallItem(item, root);
    } else if (await agreesToInstall(item)) {
      await installItem(item, root);
      // Not awaited: the sign-in may wait long for the server, and the item would stay marked as
      // busy until then.
      if (item.mcp) void offerSignIn(item.mcp.name, root);
    }
  };
  return {
    root,
    installed,
    busy,
    problem,
    clearProblem: () => setProblem(""),
    async toggle(item) {
      setProblem("");
      const work = isInstalled(item, installed) ? "Removing…" : "Installing…";
      // Builds a new Map, as React ignores an update with the same object, and starts from the
      // current one to keep the marks of other items.
      setBusy((items) => new Map([...items, [item.id, work]]));
      await change(item).catch((error: unknown) => setProblem(messageOf(error)));
      // Runs after a failure too, and before the busy mark goes, so the item doesn't show its old
      // state as final.
      await load();
      setBusy((items) => new Map([...items].filter(([id]) => id !== item.id)));
    },
  };
}
