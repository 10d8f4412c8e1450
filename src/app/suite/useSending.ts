import { useEffect, useState } from "react";
import { shorten } from "../../lib/shorten.ts";
import { shortList } from "../../lib/shortList.ts";
import { getAccount } from "../../services/account.ts";
import { askUnderName } from "../../services/controlPlane/client.ts";
import { getDraft, setDraft } from "../../services/drafts.ts";
import { fieldRest, noteWriting } from "../../services/fieldRest.ts";
import { useDraft } from "../useDraft.ts";

interface Entry {
  /** Under which it is sent. When no answer came, nobody knows whether it has arrived: so it keeps its name. */
  id: string;
  text: string;
  /** What the form says beside the text. */
  choice?: unknown;
  at: number;
}

interface Written {
  text: string;
  choice?: unknown;
  /** What `text` is, as long as it stands in the field as it came back. */
  entry?: Entry | undefined;
  /** Came back while the next one was being written; they follow it into the field. */
  returned?: readonly Entry[];
  /** Have left the field, in their order. Kept until they have arrived. */
  leaving?: readonly Entry[];
}
const NOTHING: Written = { text: "" };
/** The control plane knows a change for a day. */
const LONGEST_MS = 12 * 3600_000;
const isFresh = ({ at }: Entry) => Date.now() - at < LONGEST_MS;

type Send<Choice = unknown> = (text: string, choice: Choice) => Promise<boolean>;

/** What each entry is sent with: what else the form said when it left. */
const sends = new Map<string, Send>();
const busy = new Set<string>();

function change(of: string, writer: string | undefined, next: (now: Written) => Written) {
  const written = next(getDraft<Written>(of, writer) ?? NOTHING);
  const isEmpty =
    !written.text && written.choice === undefined && !written.returned?.length && !written.leaving?.length;
  setDraft(of, isEmpty ? undefined : written, writer);
}

/** The next one that came back stands in the field when that is free. */
function refill(written: Written): Written {
  const [entry, ...returned] = written.returned ?? [];
  return written.text || !entry
    ? written
    : { ...written, text: entry.text, choice: entry.choice, entry, returned };
}

async function bringBack(of: string, writer: string | undefined, since?: number) {
  await fieldRest(of, since);
  change(of, writer, refill);
}

async function sendAll(of: string, usual: Send) {
  const writer = getAccount()?.email;
  const key = `${writer} ${of}`;
  if (busy.has(key)) return;
  busy.add(key);
  // Whoever signs in next sends nothing of theirs.
  while (getAccount()?.email === writer) {
    const [entry] = getDraft<Written>(of, writer)?.leaving ?? [];
    if (!entry) break;
    const send = sends.get(entry.id) ?? usual;
    const isSent =
      isFresh(entry) &&
      (await askUnderName(entry.id, () => send(entry.text, entry.choice)).catch(() => false));
    sends.delete(entry.id);
    change(of, writer, ({ leaving = [], returned = [], ...now }) =>
      isSent
        ? { ...now, returned, leaving: leaving.filter(({ id }) => id !== entry.id) }
        : { ...now, returned: [...returned, ...leaving] },
    );
    if (!isSent) void bringBack(of, writer, entry.at);
  }
  busy.delete(key);
}

/** Mostly the answer is there before a word about it could be read. */
const SOON_MS = 700;
const MOST_SHOWN = 60;

function useWaitingNote(entries: readonly Entry[] = []): string | undefined {
  const [isLate, setLate] = useState(false);
  const first = entries[0]?.id;
  useEffect(() => {
    if (!first) return;
    const timer = setTimeout(() => setLate(true), SOON_MS);
    return () => {
      clearTimeout(timer);
      setLate(false);
    };
  }, [first]);
  if (!isLate || !first) return undefined;
  return `Sending ${shortList(entries.map(({ text }) => `“${shorten(text, MOST_SHOWN)}”`))}…`;
}

export interface Sending<Choice> {
  text: string;
  /** Names what has left the field and got no answer yet. */
  waiting: string | undefined;
  /** Goes with the text, and comes back with it. */
  choice: Choice;
  write(text: string): void;
  choose(choice: Choice): void;
  submit(): void;
}

/**
 * A field whose text is sent and makes room for the next one at once. Entries go out in their order, and come back
 * when one fails; what a reload or a crash interrupts goes on when the field is shown again. `of` names what the text
 * belongs to; `send` answers whether it worked, and asks for its change before it waits.
 */
export function useSending(of: string, send: (text: string) => Promise<boolean>): Sending<undefined>;
export function useSending<Choice>(of: string, send: Send<Choice>, usual: Choice): Sending<Choice>;
export function useSending<Choice>(of: string, sendChosen: Send<Choice>, usual?: Choice): Sending<Choice> {
  const send: Send = (text, choice) => sendChosen(text, (choice ?? usual) as Choice);
  const [{ text, choice, leaving }] = useDraft(of, NOTHING);
  const waiting = useWaitingNote(leaving);
  const writer = getAccount()?.email;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only what was left behind, not what is sent from here
  useEffect(() => {
    void bringBack(of, writer);
    void sendAll(of, send);
  }, [of, writer]);
  return {
    text,
    waiting,
    choice: (choice ?? usual) as Choice,
    choose: (choice) => change(of, writer, (now) => ({ ...now, choice, entry: undefined })),
    write(text) {
      noteWriting(of);
      change(of, writer, (now) => ({ ...now, text, entry: undefined }));
    },
    submit() {
      change(of, writer, (now) => {
        const text = now.text.trim();
        if (!text) return now;
        const known = now.entry && isFresh(now.entry) ? now.entry : undefined;
        const entry = known ?? {
          id: crypto.randomUUID(),
          text,
          choice: now.choice ?? usual,
          at: Date.now(),
        };
        sends.set(entry.id, send);
        const next = {
          ...now,
          text: "",
          choice: undefined,
          entry: undefined,
          leaving: [...(now.leaving ?? []), entry],
        };
        return known ? refill(next) : next;
      });
      void bringBack(of, writer);
      void sendAll(of, send);
    },
  };
}
