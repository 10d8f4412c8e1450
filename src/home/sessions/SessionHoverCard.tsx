/*
 * Shows details of a session beside its row after the pointer has rested there for a moment. The
 * hook holds which row is meant and where it was on the page; the list looks up the session for
 * that id and draws the card with both. The card is put into the body through a portal and moves
 * itself into place once its size can be measured.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { sessionDisplayTitle } from "../../agents/session/record.ts";
import type { ListedSession } from "../../agents/types.ts";
import { Icon } from "../../app/icons/Icon.tsx";
import { toPagePixels, viewSize } from "../../app/popup/measure.ts";
import { type Box, placePopup } from "../../app/popup/place.ts";
import { sessionEnvironment } from "./checkout.ts";
import { createdText, rootFolderName } from "./labels.ts";

/** What a row has no room for. The pointer goes through it to the rows. */
export function SessionHoverCard({ session, row }: { session: ListedSession; row: Box }) {
  // Runs as a ref, since the card must be in the page before it has a width and height. React
  // calls it with null when the card goes.
  const place = (card: HTMLElement | null) => {
    if (!card) return;
    const size = { width: card.offsetWidth, height: card.offsetHeight };
    const { left, top } = placePopup(row, size, viewSize(), { side: "right", gap: 6 });
    card.style.translate = `${left}px ${top}px`;
  };
  const isCloud = sessionEnvironment(session) === "cloud";
  const folder = (!isCloud && session.worktree) || session.workspaceRoot;
  return createPortal(
    <div ref={place} className="sl-card" aria-hidden="true">
      <p className="sl-card-goal">{session.displayGoal || session.goal}</p>
      <p>
        <Icon name="git-branch" size={13} />
        <span>{rootFolderName(session) || sessionDisplayTitle(session)}</span>
      </p>
      {folder && (
        <p>
          <Icon name="folder" size={13} />
          <span>{folder}</span>
        </p>
      )}
      <p>
        <Icon name="monitor" size={13} />
        <span>{createdText(session.createdAt)} · Desktop</span>
      </p>
    </div>,
    document.body,
  );
}

const HOVER_DELAY_MS = 420;

export function useHoverCard() {
  const [card, setCard] = useState<{ id: string; row: Box } | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // A timer still waiting when the list goes away must not set state afterwards.
  useEffect(() => () => clearTimeout(timer.current), []);
  // Every call drops the waiting timer, so quick moves over many rows show no card. A null row
  // hides the card at once, whatever the id.
  const hover = useCallback((id: string, row: Element | null) => {
    clearTimeout(timer.current);
    if (!row) setCard(null);
    else
      timer.current = setTimeout(
        () => setCard({ id, row: toPagePixels(row.getBoundingClientRect()) }),
        HOVER_DELAY_MS,
      );
  }, []);
  return [card, hover] as const;
}
