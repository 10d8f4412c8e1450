/*
 * Draws a sub-agent as a head with its status, its latest step and, when open, the rows of its
 * work. ThreadRowView draws those rows, and a search hit is passed on to them. Each row gets a
 * state scope named after its index, so what was opened inside it returns after the card was
 * closed. This relies on rows keeping their places: new ones have to come at the end.
 */
import { Codicon } from "../../app/icons/Codicon.tsx";
import type { ExploreCard } from "../rows/types.ts";
import { KeptStateScope, useOpen } from "../state/keptState.tsx";
import { Disclosure } from "./Disclosure.tsx";
import { subAgentHoverLines, subAgentLastStep, subAgentStatusLabel } from "./subAgentTexts.ts";
import { ThreadRowView } from "./ThreadRowView.tsx";
import "./subAgentCard.css";

interface Props {
  card: ExploreCard;
  /** Open whatever the user chose: a search has led here. */
  found: boolean;
}

export function SubAgentCard({ card, found }: Props) {
  const { name, model, description, children, done } = card;
  // Open while the agent works and closed once it is done. The change of default also ends a
  // choice made during the work, so a card that the user opened by hand before then closes too.
  const [opened, toggle] = useOpen("sub-agent", !done);
  const open = opened || found;
  const status = subAgentStatusLabel(card);
  // Shown outside the body, so progress can be seen while the card is closed.
  const lastStep = subAgentLastStep(card);
  const hoverLines = subAgentHoverLines(card);
  return (
    <section className="sub-agent">
      <Disclosure
        open={open}
        onClick={toggle}
        className="sub-agent-head"
        aria-label={hoverLines.join(". ")}
        data-tip={hoverLines.join("\n")}
      >
        <Codicon name="comment" size={14} />
        <span className="sub-agent-name">{name}</span>
        {model && <span className="sub-agent-model">{model}</span>}
        {description && <span className="sub-agent-task">{description}</span>}
        <span className={`sub-agent-status is-${status.toLowerCase()}`}>{status}</span>
        {!open && children.length > 0 && <span className="sub-agent-count">{children.length}</span>}
      </Disclosure>
      {lastStep && (
        <div className={`sub-agent-step ${done ? "" : "is-live"}`}>
          <span className="thread-pulse" />
          {lastStep}
        </div>
      )}
      {open && (
        <div className="sub-agent-body">
          {children.length === 0 && "Working…"}
          {children.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a step is known by its place
            <KeptStateScope key={index} name={`child${index}`}>
              <ThreadRowView row={row} found={found} />
            </KeptStateScope>
          ))}
        </div>
      )}
    </section>
  );
}
