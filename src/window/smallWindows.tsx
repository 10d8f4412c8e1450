/** The windows that the shell opens beside the main one: by their address they show one thing only. */
import { type ComponentType, lazy } from "react";

const OperatorHud = lazy(async () => ({
  default: (await import("../team/varo/operator/OperatorHud.tsx")).OperatorHud,
}));
const VaroOverlay = lazy(async () => ({
  default: (await import("../team/varo/VaroOverlay.tsx")).VaroOverlay,
}));

export function smallWindowAt(hash: string): ComponentType | null {
  if (hash.startsWith("#/varo-operator")) return OperatorHud;
  return hash.startsWith("#/varo-overlay") ? VaroOverlay : null;
}
