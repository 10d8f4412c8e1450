/*
 * Asks whether the agent should go on working and sends the choice through resolveCard. The card's
 * own fields decide what is drawn: a continued one shrinks to a single line, a paused or expired
 * one keeps its frame with the outcome, and an open one offers both choices.
 */
import { Button } from "../../app/controls/Button.tsx";
import { Codicon } from "../../app/icons/Codicon.tsx";
import type { IterateCard as Card } from "../rows/types.ts";
import { useThreadActions } from "../state/threadActions.ts";

export function IterateCard({ card: { id, reason, resolved, expired } }: { card: Card }) {
  const { resolveCard } = useThreadActions();
  // Tested before expired, so a card that carries both still reads as continued.
  if (resolved === "continue") {
    return (
      <div className="step-line">
        <Codicon name="sync" size={14} />
        {reason || "Continued"} · Continuing
      </div>
    );
  }
  // Nothing is remembered here after a click; the buttons stay until the card arrives with
  // resolved or expired set.
  const choose = (choice: "continue" | "pause") => void resolveCard(id, { kind: "iterate", choice });
  const title = reason || "Continue working?";
  return (
    <section className={`request-card ${resolved || expired ? "is-settled" : ""}`} aria-label={title}>
      <header className="request-head">
        <Codicon name="sync" size={14} />
        <span className="request-title">{title}</span>
      </header>
      {resolved || expired ? (
        <p className="request-outcome">{resolved ? "Paused" : "Not answered"}</p>
      ) : (
        <div className="request-actions">
          <Button variant="primary" onClick={() => choose("continue")}>
            Continue
          </Button>
          <Button onClick={() => choose("pause")}>Pause</Button>
        </div>
      )}
    </section>
  );
}
