/**
 * What web pages in a window ask the user with `alert`, `confirm` and `prompt`. The window shows it: while the browser has
 * such a dialog open, it closes the window without asking anybody whether it may go.
 */
import { clip } from "../../../src/lib/format/clip.ts";
import type { Surface } from "../drawn/surface.ts";
import { BLOCKING_PATH } from "./origins.ts";

export interface PageQuestion {
  /** "resend": the browser's own, before a form is sent once more. */
  kind: "alert" | "confirm" | "prompt" | "resend";
  message: string;
  value: string;
}

/** Sent as text, so it stands alone. */
function askByWindow(path: string): void {
  if (window === window.top) return;
  // Others change these, to watch or to play a server.
  const { open, send } = XMLHttpRequest.prototype;
  const ask = (kind: PageQuestion["kind"], message: unknown, value: unknown = "") => {
    try {
      const request = new XMLHttpRequest();
      open.call(request, "POST", path, false);
      send.call(request, JSON.stringify({ kind, message: String(message), value: String(value) }));
      const reply = JSON.parse(request.responseText) as { answer: unknown };
      return "answer" in reply ? reply : null;
    } catch {
      // The page's own policy allows no requests, or it is about to go.
      return null;
    }
  };
  const { alert, confirm, prompt } = window;
  window.alert = (message: unknown = "") => {
    if (!ask("alert", message)) alert(message);
  };
  window.confirm = (message = "") => {
    const reply = ask("confirm", message);
    return reply ? (reply.answer as boolean) : confirm(message);
  };
  window.prompt = (message = "", value) => {
    const reply = ask("prompt", message, value);
    return reply ? (reply.answer as string | null) : prompt(message, value);
  };
}

export const PAGE_DIALOGS = `(${askByWindow})(${JSON.stringify(BLOCKING_PATH)});`;

const LONGEST_MESSAGE = 2000;
const STOP = "Stop Its Questions";
/** A page that waits for its answer stands still and tells of nothing. */
const LOOK_MS = 300;

interface PageState {
  /** Marks the window's frame in which the page stands; "" for what the user's own press has brought about. */
  mark: string;
  /** The page in whose place the question is asked. */
  pageNow(): object | undefined;
  /** It is about to give way to another one. */
  isLeaving(): boolean;
}

export interface PageQuestions {
  /** One after another. */
  ask(host: string, question: PageQuestion, state: PageState): Promise<unknown>;
  /** The user has still to answer, and the page stands still until then. */
  isAsking(): boolean;
}

export function createPageQuestions(show: Surface["question"]): PageQuestions {
  /** Pages that have asked before, and whether the user has had enough of them. */
  const known = new WeakMap<object, { isSilenced: boolean; isLeft: boolean }>();
  let last: Promise<unknown> = Promise.resolve();
  let isAsking = false;

  async function put(
    host: string,
    { kind, message, value }: PageQuestion,
    page: object | undefined,
    { mark, pageNow, isLeaving }: PageState,
  ) {
    const before = page && known.get(page);
    if (!page || before?.isSilenced || (before?.isLeft && isLeaving()))
      return kind === "prompt" ? null : false;
    // It may also ask on its own way out.
    const wasLeaving = isLeaving();
    const hasGone = () => pageNow() !== page || (!wasLeaving && isLeaving());
    const title = kind === "resend" ? `Send the form to ${host} again?` : `${host} says`;
    const buttons = ["OK", ...(kind === "alert" ? [] : ["Cancel"]), ...(before ? [STOP] : [])];
    const detail = clip(message, LONGEST_MESSAGE);
    isAsking = true;
    const left = new AbortController();
    const looking = setInterval(() => hasGone() && left.abort(), LOOK_MS);
    const { button, text } = await show(
      {
        title,
        message: title,
        detail,
        buttons,
        ofPage: mark,
        isLastApart: before !== undefined,
        ...(kind === "prompt" && { field: value }),
      },
      left.signal,
    ).finally(() => {
      clearInterval(looking);
      isAsking = false;
    });
    known.set(page, { isSilenced: buttons[button] === STOP, isLeft: left.signal.aborted });
    if (kind === "prompt") return button === 0 ? text : null;
    return button === 0;
  }

  return {
    ask(host, question, state) {
      const page = state.pageNow();
      // Whoever has left meanwhile asks nothing any more.
      const answer = last.then(() => put(host, question, state.pageNow() === page ? page : undefined, state));
      // A page can send anything, and what can't be shown must not keep others from asking.
      last = answer.catch(() => {});
      return answer;
    },
    isAsking: () => isAsking,
  };
}
