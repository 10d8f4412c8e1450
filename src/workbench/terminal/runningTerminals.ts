/** Nobody loses a running program to a click: whatever closes a terminal asks here first. */
import { confirmAction } from "../../app/notices/notices.ts";

const terminals = new Map<string, () => Promise<boolean>>();

/** `isBusy` tells whether a program runs in the terminal of this name. Returns how to forget it. */
export function noteTerminal(name: string, isBusy: () => Promise<boolean>): () => void {
  terminals.set(name, isBusy);
  return () => {
    if (terminals.get(name) === isBusy) terminals.delete(name);
  };
}

export async function mayEndTerminal(name: string): Promise<boolean> {
  const isBusy = await terminals.get(name)?.();
  if (!isBusy) return true;
  return confirmAction({
    title: "A program is still running in this terminal",
    message: "Closing the terminal stops it in the middle of its work.",
    confirmLabel: "Stop and Close",
  });
}
