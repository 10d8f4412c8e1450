/**
 * What web pages in a window ask the user: with `alert`, `confirm` and `prompt`, and before they go with a text in them. The
 * window shows it: while the browser has such a dialog open, it closes the window without asking anybody whether it may go.
 */
import { clip } from "../../../src/lib/format/clip.ts";
import type { Surface } from "../drawn/surface.ts";
import { BLOCKING_PATH } from "./origins.ts";
import { wouldAsk } from "./unsavedPages.ts";

export interface PageQuestion {
  /**
   * "resend": the browser's own, before a form is sent once more. "leave": what was typed may be lost. "drop": the same,
   * for a page that doesn't answer.
   */
  kind: "alert" | "confirm" | "prompt" | "resend" | "leave" | "drop";
  message: string;
  value: string;
}

/** The event by which a page that may send no requests hands its words to the shell's script beside it. */
export const WORDS_EVENT = "tarnwick-words";
const UNANSWERED = "This page's own rules let it wait for no answer, so it was told “Cancel”.";

/** Sent as text, so it stands alone. */
function askByWindow(path: string, wordsEvent: string, unanswered: string, minds: typeof wouldAsk): void {
  if (window === window.top) return;
  // Others change these, to watch or to play a server.
  const { open, send } = XMLHttpRequest.prototype;
  const ask = (kind: PageQuestion["kind"], message: unknown = "", value: unknown = "") => {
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
  const say = (message: unknown) =>
    void window.dispatchEvent(new CustomEvent(wordsEvent, { detail: String(message) }));
  window.alert = (message: unknown = "") => {
    if (!ask("alert", message)) say(message);
  };
  window.confirm = (message = "") => {
    const reply = ask("confirm", message);
    if (!reply) say(`${message}\n\n${unanswered}`);
    return reply?.answer === true;
  };
  window.prompt = (message = "", value) => {
    const reply = ask("prompt", message, value);
    if (!reply) say(`${message}\n\n${unanswered}`);
    return (reply?.answer ?? null) as string | null;
  };

  // A router that takes a step over keeps its page.
  const taken = new WeakSet<Event>();
  const { intercept } = NavigateEvent.prototype;
  NavigateEvent.prototype.intercept = function take(this: NavigateEvent, ...options) {
    taken.add(this);
    intercept.apply(this, options);
  };
  const onNavigate = (event: NavigateEvent) => {
    const { destination, downloadRequest, cancelable, defaultPrevented } = event;
    const isLeaving = !destination.sameDocument && downloadRequest === null && !taken.has(event);
    if (!isLeaving || !cancelable || defaultPrevented || !/^(https?|blob|data|about):/.test(destination.url))
      return;
    if (minds(window) && ask("leave")?.answer === false) event.preventDefault();
  };
  // Behind the page's own listeners, which may come as late as it likes.
  const listenLast = () => {
    window.navigation.removeEventListener("navigate", onNavigate);
    window.navigation.addEventListener("navigate", onNavigate);
  };
  listenLast();
  for (const turn of ["load", "click", "submit"]) window.addEventListener(turn, listenLast, true);
}

const PARTS = [BLOCKING_PATH, WORDS_EVENT, UNANSWERED].map((part) => JSON.stringify(part)).join();
export const PAGE_DIALOGS = `(${askByWindow})(${PARTS}, ${wouldAsk});`;

const LONGEST_MESSAGE = 2000;
const STOP = "Stop Its Questions";
/** In the shell's own words. The first button has the keys: a server under development may lead its page away at any time. */
const OWN_QUESTIONS: { [kind in PageQuestion["kind"]]?: OwnQuestion } = {
  resend: {
    title: "Send the form to {host} again?",
    detail: "What it did before, such as an order, may then happen twice.",
    buttons: ["OK", "Cancel"],
    yes: 0,
  },
  leave: {
    title: "Leave this page?",
    detail: "Changes you made may not be saved.",
    buttons: ["Stay", "Leave"],
    yes: 1,
  },
  drop: {
    title: "The page doesn't answer",
    detail: "Leaving it loses what was typed into it.",
    buttons: ["Wait", "Leave Anyway"],
    yes: 1,
  },
};
interface OwnQuestion {
  title: string;
  detail: string;
  buttons: string[];
  yes: number;
}
/** A page that waits for its answer stands still and tells of nothing. */
const LOOK_MS = 300;

interface PageState {
  /** Marks the window's frame in which the page stands; "" for what the user's own press has brought about. */
  mark: string;
  /** The page in whose place the question is asked. */
  pageNow(): object | undefined;
  /** Whether the page is about to give way to another one. */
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
  /** Pages that are asked about just now, before they go: a second press gets the same answer. */
  const leaving = new WeakMap<object, Promise<unknown>>();
  let last: Promise<unknown> = Promise.resolve();
  let isAsking = false;

  async function put(
    host: string,
    { kind, message, value }: PageQuestion,
    page: object | undefined,
    { mark, pageNow, isLeaving }: PageState,
  ) {
    const own = OWN_QUESTIONS[kind];
    const before = page && !own ? known.get(page) : undefined;
    if (!page || before?.isSilenced || (before?.isLeft && isLeaving()))
      return kind === "prompt" ? null : false;
    // A page may also ask on its own way out.
    const wasLeaving = isLeaving();
    const hasGone = () => pageNow() !== page || (!wasLeaving && isLeaving());
    const title = own?.title.replace("{host}", host) ?? `${host} says`;
    const answers = own?.buttons ?? (kind === "alert" ? ["OK"] : ["OK", "Cancel"]);
    const buttons = before ? [...answers, STOP] : answers;
    const detail = clip(own?.detail ?? message, LONGEST_MESSAGE);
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
    if (!own) known.set(page, { isSilenced: buttons[button] === STOP, isLeft: left.signal.aborted });
    if (kind === "prompt") return button === 0 ? text : null;
    return button === (own?.yes ?? 0);
  }

  return {
    async ask(host, question, state) {
      const page = state.pageNow();
      const asked = page && leaving.get(page);
      if (asked && question.kind in OWN_QUESTIONS) return asked;
      // Whoever has left meanwhile asks nothing any more.
      const answer = last.then(() => put(host, question, state.pageNow() === page ? page : undefined, state));
      // A page can send anything, and what can't be shown must not keep others from asking.
      last = answer.catch(() => {});
      if (page && question.kind in OWN_QUESTIONS) {
        leaving.set(page, answer);
        last.then(() => leaving.delete(page));
      }
      return answer;
    },
    isAsking: () => isAsking,
  };
}
