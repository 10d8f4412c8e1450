import { useCallback, useEffect, useRef } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { confirmOptions } from "../cards/confirmOptions.ts";
import type { RequestCard } from "../rows/types.ts";
import type { ThreadActions } from "../state/threadActions.ts";

/** A key pressed sooner was meant for what was there before the question. */
const EARLY_MS = 1000;

/** Says yes to the question that the agent waits with; answers whether there was one to say yes to. */
export function useAllowKey(request: RequestCard | undefined, { resolveCard }: ThreadActions): () => boolean {
  const latest = useLatest(request);
  const askedAt = useRef(0);
  useEffect(() => {
    if (request?.id) askedAt.current = performance.now();
  }, [request?.id]);
  return useCallback(() => {
    const card = latest.current;
    const [first] = card?.kind === "confirm" ? confirmOptions(card) : [];
    if (!card || !first || first.choice === "skip" || performance.now() - askedAt.current < EARLY_MS)
      return false;
    void resolveCard(card.id, { kind: "confirm", choice: first.choice });
    return true;
  }, [latest, resolveCard]);
}
