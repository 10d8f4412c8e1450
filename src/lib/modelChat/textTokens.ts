/** About how many tokens a text has, where nobody has counted them: a log has twice as many as prose of its length. */

/** What the first character of a run adds, and each further one, as measured with the tokenizers of usual models. */
type Kind = readonly [first: number, further: number];
const LINE_BREAK: Kind = [0.8, 0.06];
const BLANK: Kind = [0.08, 0.06];
const SMALL: Kind = [0.85, 0.05];
const CAPITAL: Kind = [0.9, 0.3];
const DIGIT: Kind = [0.7, 0.5];
const SIGN: Kind = [0.75, 0.45];
/** Of other alphabets. */
const LETTER: Kind = [0.6, 0.2];
const SYLLABLE: Kind = [0.9, 0.85];
/** Tokens for each sign that only repeats the one before, as in a line of a table. */
const REPEATED = 0.06;

const FIRST_SYLLABLE = 0x2e80;
const KINDS: [RegExp, Kind][] = [
  [/\n/, LINE_BREAK],
  [/\s/, BLANK],
  [/[a-z]/, SMALL],
  [/[A-Z]/, CAPITAL],
  [/\d/, DIGIT],
];
const ASCII = Array.from({ length: 128 }, (_, code) => {
  const character = String.fromCharCode(code);
  return KINDS.find(([pattern]) => pattern.test(character))?.[1] ?? SIGN;
});

export function textTokens(text: string): number {
  let tokens = 0;
  let lastCode = 0;
  let lastKind: Kind | null = null;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    const kind = ASCII[code] ?? (code < FIRST_SYLLABLE ? LETTER : SYLLABLE);
    const goesOn = kind === lastKind || (kind === SMALL && lastKind === CAPITAL);
    const isRepeated = code === lastCode && kind !== DIGIT && kind !== SYLLABLE;
    tokens += isRepeated ? REPEATED : kind[goesOn ? 1 : 0];
    lastCode = code;
    lastKind = kind;
  }
  return Math.ceil(tokens);
}

/** How many characters of a text make so many tokens. */
export const charactersOf = (text: string, tokens: number): number =>
  Math.floor((text.length * tokens) / Math.max(1, textTokens(text)));
