/** How secrets look in what programs print and write, and texts without them. */
import { SHORTEST_SECRET } from "../src/lib/cloudRuns/records.ts";

export interface Secret {
  value: string;
}

/** What stands around each key; with the last of these begin all of OpenSSH. */
const FRAME_OF_KEYS = /^-----(BEGIN|END) |^b3BlbnNzaC1rZXktdjE/;

/**
 * Each line of a value as it is, as JSON has it and as part of an address, the longest first. Of a text with several
 * lines, shorter ones than `shortestLine` are left out. What programs make of a value beyond that isn't recognised.
 */
export function writtenForms(secrets: readonly Secret[], shortestLine: number): string[] {
  const lines = secrets.flatMap(({ value }) => {
    const all = value.trim().split("\n");
    const shortest = all.length > 1 ? shortestLine : SHORTEST_SECRET;
    return all
      .map((line) => line.trim())
      .filter((line) => line.length >= shortest && !FRAME_OF_KEYS.test(line));
  });
  const forms = lines.flatMap((line) => [line, JSON.stringify(line).slice(1, -1), encodeURIComponent(line)]);
  return [...new Set(forms)].sort((a, b) => b.length - a.length);
}

/** Leaves what is written in one of these forms out of texts; the longest come first. */
export class Hider {
  readonly #forms: readonly string[];

  constructor(forms: readonly string[] = []) {
    this.#forms = forms;
  }

  readonly hide = (text: string): string =>
    this.#forms.reduce((shown, form) => shown.replaceAll(form, "••••"), text);

  /** For a text that comes in pieces. What may be the beginning of a form waits for the next one. */
  inPieces(take: (text: string) => void): { add(piece: string): void; end(): void } {
    let waiting = "";
    const pass = (text: string, length: number) => {
      waiting = text.slice(length);
      if (length > 0) take(text.slice(0, length));
    };
    return {
      add: (piece) => {
        const text = this.hide(waiting + piece);
        pass(text, this.#openEnd(text));
      },
      end: () => pass(waiting, waiting.length),
    };
  }

  #openEnd(text: string): number {
    let end = text.length;
    for (const form of this.#forms)
      for (let at = Math.max(0, text.length - form.length + 1); at < end; at++)
        if (form.startsWith(text.slice(at))) end = at;
    return end;
  }
}

/** For what a program prints that was given them. Made once: that takes longer than its use. */
export const secretHider = (secrets: readonly Secret[]): Hider["hide"] =>
  new Hider(writtenForms(secrets, SHORTEST_SECRET)).hide;
