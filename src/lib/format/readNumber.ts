const COMMAS = /^[+-]?[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/;
const POINTS = /^[+-]?[1-9]\d{0,2}(\.\d{3})+,\d*$|^[+-]?[1-9]\d{0,2}(\.\d{3}){2,}$/;
/** Comes along when an amount is pasted. */
const CURRENCY = /^\s*([+-]?)\s*\p{Sc}|\p{Sc}\s*$/gu;

/** In half of the world this is twelve hundred, in the other half little more than one. */
const TWO_WAYS = /^[+-]?[1-9]\d{0,2}[.,]\d{3}$/;

const digitsOf = (text: string): string =>
  text
    .replace(CURRENCY, "$1")
    .trim()
    .replace(/(?<=\d)[\s'’](?=\d{3}(\D|$))/g, "");

/** What to ask about a number that can be read in two ways; null for all others. */
export function askWhichNumber(text: string): string | null {
  const digits = digitsOf(text);
  if (!TWO_WAYS.test(digits)) return null;
  const [whole, part] = digits.split(/[.,]/);
  return `“${text.trim()}” can be read in two ways. Write ${whole}${part} or ${whole}.${part}0.`;
}

/**
 * A number as people write it: "1200.5", "$1,200.50", "1.200,50 €", "70,5". Undefined for everything else, and for
 * what can be read in two ways, such as "1.200". `hasThousandths`: money, for instance, has none, so there that is
 * twelve hundred.
 */
export function readNumber(text: string, hasThousandths = true): number | undefined {
  const digits = digitsOf(text);
  if (TWO_WAYS.test(digits)) return !hasThousandths ? Number(digits.replace(/[.,]/, "")) : undefined;
  const plain = COMMAS.test(digits)
    ? digits.replaceAll(",", "")
    : POINTS.test(digits)
      ? digits.replaceAll(".", "").replace(",", ".")
      : digits.replace(",", ".");
  if (!/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(plain)) return undefined;
  const number = Number(plain);
  return Number.isFinite(number) ? number : undefined;
}
