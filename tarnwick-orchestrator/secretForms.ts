/** How secrets look in what programs print and write, and texts without them. */
import { SHORTEST_SECRET } from "../src/lib/cloudRuns/records.ts";
import { safeDecode } from "../src/lib/safeDecode.ts";

export interface Secret {
  value: string;
  /** Its user has said that everybody may see it, as the name of a region. */
  notSecret?: boolean;
}

/** In Base64 a text looks different behind other text, as a password does behind its user's name. */
function inBase64(value: string): string[] {
  const bytes = Buffer.from(value);
  return (["base64", "base64url"] as const).flatMap((alphabet) =>
    [0, 1, 2].map((before) => {
      const text = Buffer.concat([Buffer.alloc(before), bytes]).toString(alphabet);
      // Only the letters that depend on nothing but the value.
      return text.slice(Math.ceil((before * 8) / 6), Math.floor(((before + bytes.length) * 8) / 6));
    }),
  );
}

/** As `xxd` and databases show bytes. */
function inHex(text: string): string[] {
  const numbers = Buffer.from(text).toString("hex");
  return [numbers, numbers.toUpperCase()];
}

/** Every language has its own opinion on which letters stay as they are, and on the case of the others' numbers. */
function inAddresses(text: string): string[] {
  const all = encodeURIComponent(text).replace(
    /[!'()*]/g,
    (letter) => `%${letter.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  const forms = [
    all,
    all.replaceAll("%2F", "/"),
    encodeURIComponent(text),
    encodeURI(text),
    Object.assign(new URL("http://host"), { password: text }).password,
    new URLSearchParams({ "": text }).toString().slice(1),
  ];
  return [...forms, ...forms.map((form) => form.replace(/%../g, (number) => number.toLowerCase()))];
}

/** Some write letters by their numbers that mean something on a page, and others all that aren't English. */
function inJson(text: string): string[] {
  const plain = JSON.stringify(text).slice(1, -1);
  const numbered = (letters: RegExp) =>
    plain.replace(letters, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`);
  const forms = [numbered(/[&<>]/g), numbered(/[^ -~]/g), numbered(/[&<>'+`]|[^ -~]/g)];
  const inCapitals = forms.map((form) =>
    form.replace(/\\u(....)/g, (_, number: string) => `\\u${number.toUpperCase()}`),
  );
  // A JSON text may stand in another one.
  const twice = JSON.stringify(plain).slice(1, -1);
  return [plain, twice, plain.replaceAll("/", "\\/"), ...forms, ...inCapitals];
}

function inMarkup(text: string): string[] {
  const plain = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  const quoted = plain.replaceAll('"', "&quot;");
  return [plain, quoted, ...["&apos;", "&#39;", "&#x27;"].map((quote) => quoted.replaceAll("'", quote))];
}

/**
 * What would mean something between quotes, or without any: to a shell or a ".env" file, in source code, to Java's
 * properties, to a shell's `printf %q`.
 */
const SPECIAL = [/["$`\\]/g, /\\/g, /['\\]/g, /[:=#!\\]/g, /[\s!"$&'()*,;<>?[\\\]^`{|}]/g];

/** Also for a Makefile, a database, a table. */
const inQuotes = (text: string): string[] => [
  ...SPECIAL.map((letters) => text.replace(letters, "\\$&")),
  text.replaceAll("$", "$$$$"),
  text.replaceAll('"', '""'),
  ...["''", "'\\''", `'"'"'`].map((quote) => text.replaceAll("'", quote)),
];

/** Programs break long texts in Base64 into lines: of two parts beside each other, one stays whole. */
function partsOf(text: string): string[] {
  // Shorter ones would be found in everything.
  const shortest = 8;
  if (text.length <= shortest) return [];
  const end = text.slice(-32);
  const length = Math.max(shortest, Math.floor(end.length / 2));
  return [end.slice(0, length), end.slice(-length)];
}

/** What stands around each key; with the last of these begin all of OpenSSH. */
const FRAME_OF_KEYS = /^-----BEGIN [A-Z ]+-----|-----END [A-Z ]+-----$|^b3BlbnNzaC1rZXktdjE.{0,60}$/g;
/** With which all keys and signed tokens of a kind begin. */
const HEAD_OF_KEYS = /^M[HI]|AAAA|BgkqhkiG9w0|IBAAKCA|^eyJ(hbGciOi|0eXAiOi)/;

function isRandom(word: string): boolean {
  const changes = word.match(/[a-z]+|[A-Z]+|\d+/g) ?? [];
  return changes.length > 5 && (word.match(/\d/g) ?? []).length > 1 && !HEAD_OF_KEYS.test(word);
}

/**
 * In an address, and behind its name: "Password=…;", `"password": "…"`. Users' names are shown, so one that is the same
 * can't be hidden: postgres:postgres.
 */
const PASSWORDS = [
  /:\/\/([^\s:/@]*):(?!\1@)(?<password>[^\s/@]+)@/g,
  /(?:pass\w*|pwd|secret|token)["']?\s*[=:]\s*["']?(?<password>[^\s;&,"']+)/gi,
];

/**
 * What opens something by itself, whatever a program has made of the rest: the password of a database, a key out of a
 * list or a JSON text.
 */
function keysIn(value: string): string[] {
  const passwords = PASSWORDS.flatMap((pattern) =>
    [...value.matchAll(pattern)].flatMap(({ groups: { password = "" } = {} }) => [
      password,
      safeDecode(password),
    ]),
  );
  // Where it leads is no secret, and often looks like one.
  const words = value.replace(/@[\w.-]+/g, " ").match(/[a-z\d]{12,}/gi) ?? [];
  return [...passwords, ...words.filter(isRandom)];
}

/**
 * Of a text with several lines, shorter ones than `shortestLine` are left out. None of the forms holds a line break, and
 * the longest come first.
 */
export function writtenForms(secrets: readonly Secret[], shortestLine: number): string[] {
  const parts = secrets
    .filter(({ notSecret }) => !notSecret)
    .flatMap(({ value }) => {
      const lines = value.trim().split("\n");
      const telling = lines
        .map((line) => line.trim().replace(FRAME_OF_KEYS, ""))
        .filter((line) => lines.length === 1 || line.length >= shortestLine);
      return [...telling, ...keysIn(value.replaceAll("\\n", "\n")).flatMap((key) => key.split("\n"))];
    })
    .filter((part) => part.length >= SHORTEST_SECRET);
  const forms = parts.flatMap((part) => [
    part,
    ...inJson(part),
    ...inMarkup(part),
    ...inQuotes(part),
    ...inAddresses(part),
    Buffer.from(part).toString("base64"),
    ...[part, ...partsOf(part)].flatMap((text) => [...inBase64(text), ...inHex(text)]),
  ]);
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
