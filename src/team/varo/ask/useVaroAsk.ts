/*
 * Runs the conversation: it adds an exchange for a question, picks the local model or the server,
 * and writes the streamed pieces, sources, action or error into that exchange. Updates go through
 * `change`, which addresses an exchange by its index, so the list must keep its order while an
 * answer is under way.
 */
import { useEffect, useRef, useState } from "react";
import { useDraft } from "../../../app/useDraft.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import type { VaroAction, VaroSource, VaroTurn } from "../../../lib/varo/records.ts";
import { answerFromWorkspace, loadDeviceModelSettings } from "../../../services/localModels/index.ts";
import { streamVaroAnswer } from "../client.ts";

/** One question and its answer. Who follows a source reads on when they come back. */
export interface VaroExchange {
  question: string;
  /** Grows as it is written. */
  answer: string;
  sources: readonly VaroSource[];
  action?: VaroAction;
  error?: string;
}

const NONE: readonly VaroExchange[] = [];

const toTurns = ({ question, answer }: VaroExchange): VaroTurn[] => [
  { role: "user", content: question },
  { role: "assistant", content: answer },
];

/** `answersHere`: whether the model of this computer is to answer. Closing the view stops the model. */
export function useVaroAsk(answersHere: () => Promise<boolean>) {
  const [exchanges, setExchanges] = useDraft("conversation with VARO", NONE);
  const [busy, setBusy] = useState(false);
  const running = useRef<AbortController | null>(null);
  // The cleanup reads the ref when the view closes, so it aborts the latest run.
  useEffect(() => () => running.current?.abort(), []);

  // Works from the newest list, not from the one this render saw, because many pieces can arrive
  // during one call of ask.
  const change = (index: number, changes: (now: VaroExchange) => Partial<VaroExchange>) =>
    setExchanges((now) => now.map((one, at) => (at === index ? { ...one, ...changes(one) } : one)));

  // `before` is the conversation that the question follows. With three exchanges, askAgain passes
  // the first two, so the new one takes index 2 and replaces the third.
  const ask = async (text: string, before = exchanges) => {
    const question = text.trim();
    if (!question || busy) return;
    const controller = new AbortController();
    const { signal } = controller;
    running.current = controller;
    setBusy(true);
    const history = before.flatMap(toTurns);
    const index = before.length;
    setExchanges([...before, { question, answer: "", sources: [] }]);
    const onSources = (sources: readonly VaroSource[]) => change(index, () => ({ sources }));
    const onAction = (action: VaroAction) => change(index, () => ({ action }));
    // Pieces that follow are then added to an empty answer.
    const onRetracted = () => change(index, () => ({ answer: "" }));
    try {
      // Inside the try, so a failure to decide where to answer also appears as this exchange's
      // error.
      const pieces = (await answersHere())
        ? answerFromWorkspace(
            question,
            history,
            loadDeviceModelSettings(),
            { onSources, onRetracted },
            signal,
          )
        : streamVaroAnswer(question, history, { onSources, onAction }, signal);
      for await (const piece of pieces) change(index, ({ answer }) => ({ answer: answer + piece }));
    } catch (error) {
      // An abort comes from closing the view and is no error to show.
      if (!signal.aborted) change(index, () => ({ error: messageOf(error) }));
    }
    setBusy(false);
  };
  /** The last question, in its place. */
  const askAgain = () => ask(exchanges.at(-1)?.question ?? "", exchanges.slice(0, -1));
  const setAction = (index: number, action: VaroAction) => change(index, () => ({ action }));
  return { exchanges, busy, ask, askAgain, setAction };
}
