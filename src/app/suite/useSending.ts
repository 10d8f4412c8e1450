import { useRef } from "react";
import { useDraft } from "../useDraft.ts";

interface Written {
  text: string;
  /** Came back while the next one was being written; they follow it into the field. */
  unsent: readonly string[];
}
const NOTHING: Written = { text: "", unsent: [] };

interface Entry {
  text: string;
  send(text: string): Promise<boolean>;
  giveBack(text: string): void;
}

export interface Sending {
  text: string;
  write(text: string): void;
  submit(): void;
}

/**
 * A field whose text is sent and makes room for the next one at once. Entries go out in their order, and come back
 * when one fails. `of` names what the text belongs to; `send` answers whether it worked.
 */
export function useSending(of: string, send: (text: string) => Promise<boolean>): Sending {
  const [{ text }, write] = useDraft(of, NOTHING);
  const queue = useRef<Entry[]>([]);

  const giveBack = (entry: string) =>
    write(({ text, unsent }) => (text ? { text, unsent: [...unsent, entry] } : { text: entry, unsent }));
  const sendAll = async () => {
    for (let entry = queue.current[0]; entry; entry = queue.current[0]) {
      const isSent = await entry.send(entry.text).catch(() => false);
      if (isSent) queue.current.shift();
      else for (const { text, giveBack } of queue.current.splice(0)) giveBack(text);
    }
  };
  return {
    text,
    write: (text) => write((now) => ({ ...now, text })),
    submit() {
      const entry = text.trim();
      if (!entry) return;
      write(({ unsent: [next = "", ...unsent] }) => ({ text: next, unsent }));
      if (queue.current.push({ text: entry, send, giveBack }) === 1) void sendAll();
    },
  };
}
