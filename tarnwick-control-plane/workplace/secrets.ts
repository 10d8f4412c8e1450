/** A credential with its value: for a run's programs only, never for a reply, a log or a step. */
export interface RunSecret {
  name: string;
  value: string;
  /** Taken away before the agent starts. */
  buildOnly: boolean;
}

/** What an environment itself carries for GitHub, under the names that GitHub's own programs read. */
export const githubTokenIn = (secrets: readonly RunSecret[] = []): string | undefined =>
  secrets.find(({ name }) => name === "GITHUB_TOKEN" || name === "GH_TOKEN")?.value;

/** Shorter ones would also cut words that have nothing to do with them: "1", "test". */
const SHORTEST_HIDDEN = 6;

/** In Base64 a text looks different behind other text, as a password does behind its user's name. */
export function inBase64(value: string): string[] {
  const bytes = Buffer.from(value);
  return (["base64", "base64url"] as const).flatMap((alphabet) =>
    [0, 1, 2].map((before) => {
      const text = Buffer.concat([Buffer.alloc(before), bytes]).toString(alphabet);
      // Only the letters that depend on nothing but the value.
      return text.slice(Math.ceil((before * 8) / 6), Math.floor(((before + bytes.length) * 8) / 6));
    }),
  );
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
  return [plain, plain.replaceAll("/", "\\/"), ...forms, ...inCapitals];
}

function inMarkup(text: string): string[] {
  const plain = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  const quoted = plain.replaceAll('"', "&quot;");
  return [plain, quoted, ...["&apos;", "&#39;", "&#x27;"].map((quote) => quoted.replaceAll("'", quote))];
}

/** Of all keys and signed tokens of a kind, these parts are the same. */
const SAME_IN_ALL_KEYS = /^n?M[HI]|AAAA|BgkqhkiG9w0|IBAAKCA|^eyJ(hbGciOi|0eXAiOi)/;

function isRandom(word: string): boolean {
  const changes = word.match(/[a-z]+|[A-Z]+|\d+/g) ?? [];
  return changes.length > 5 && (word.match(/\d/g) ?? []).length > 1 && !SAME_IN_ALL_KEYS.test(word);
}

/** In an address, and behind its name: "Password=…;", `"password": "…"`. */
const PASSWORDS = [
  /:\/\/[^\s:/@]*:([^\s/@]+)@/g,
  /(?:pass\w*|pwd|secret|token)["']?\s*[=:]\s*["']?([^\s;&,"']{6,})/gi,
];

/**
 * What gives a credential away by itself, in whatever a program has made of the rest: a key out of a list or a JSON
 * text, the password of a database.
 */
export function tellingWords({ value }: Pick<RunSecret, "value">): string[] {
  const passwords = PASSWORDS.flatMap((pattern) =>
    [...value.matchAll(pattern)].map(([, password = ""]) => password),
  );
  // Where it leads is no secret, and often looks like one.
  const words = value.replace(/@[\w.-]+/g, " ").match(/[a-z\d]{12,}/gi) ?? [];
  return [...passwords.filter((password) => !/^[a-z]+$/i.test(password)), ...words.filter(isRandom)];
}

/** As programs write them down, the longest first. No line of one is left out, and none holds a line break. */
export const writtenForms = (secrets: readonly Pick<RunSecret, "value">[]): string[] => [
  ...new Set(
    secrets
      .flatMap(({ value }) => value.split("\n"))
      .map((line) => line.trim())
      .filter((line) => line.length >= SHORTEST_HIDDEN)
      .flatMap((line) => [
        line,
        ...inJson(line),
        ...inMarkup(line),
        ...inAddresses(line),
        Buffer.from(line).toString("base64"),
        ...inBase64(line),
      ])
      .sort((a, b) => b.length - a.length),
  ),
];

/** Leaves the secrets that a program was given out of what it prints. Made once: that takes longer than its use. */
export function secretHider(secrets: readonly Pick<RunSecret, "value">[]): (text: string) => string {
  const words = secrets.flatMap((secret) => tellingWords(secret).map((value) => ({ value })));
  const forms = writtenForms([...secrets, ...words]);
  return (text) => forms.reduce((shown, form) => shown.replaceAll(form, "••••"), text);
}
