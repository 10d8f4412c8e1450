import type { TarnwickBridge } from "../lib/bridge.ts";

/** The shell's bridge object; null in a plain browser, where every caller makes do without it. */
export function getDesktopBridge(): TarnwickBridge | null {
  return (globalThis as { tarnwick?: TarnwickBridge }).tarnwick ?? null;
}

export function isDesktopApp(): boolean {
  return getDesktopBridge() !== null;
}
