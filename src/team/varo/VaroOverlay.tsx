import { useEffect } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { isSignedIn } from "../../services/account.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";

/** The assistant's window that a shortcut calls up from anywhere; Escape sends it away. */
export function VaroOverlay() {
  const overlay = getDesktopBridge()?.varoOverlay;
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => event.key === "Escape" && overlay?.hide();
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [overlay]);
  return (
    <EmptyState icon="sparkles" title={isSignedIn() ? "Ask VARO in Tarnwick" : "Sign in to use VARO"}>
      <Button variant="primary" onClick={() => overlay?.openFull()}>
        Open Tarnwick
      </Button>
    </EmptyState>
  );
}
