/*
 * Picks the card component that fits the kind of a request, so callers can draw any request
 * without knowing the single cards.
 */
import type { RequestCard } from "../rows/types.ts";
import { ElicitationCard } from "./ElicitationCard.tsx";
import { IterateCard } from "./IterateCard.tsx";
import { PermissionCard } from "./PermissionCard.tsx";
import { QuestionCard } from "./QuestionCard.tsx";
import "./requestCard.css";

/** Something that the agent can't go on without. */
export function RequestCardView({ card }: { card: RequestCard }) {
  // Each case narrows the card to the type its component takes. There is no default: a new kind
  // needs its own case, or nothing is drawn for it.
  switch (card.kind) {
    case "confirm":
      return <PermissionCard card={card} />;
    case "question":
      return <QuestionCard card={card} />;
    case "elicit":
      return <ElicitationCard card={card} />;
    case "iterate":
      return <IterateCard card={card} />;
  }
}
