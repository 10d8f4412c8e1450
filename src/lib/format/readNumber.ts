const COMMAS = /^[+-]?[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/;
const POINTS = /^[+-]?[1-9]\d{0,2}(\.\d{3})+,\d*$|^[+-]?[1-9]\d{0,2}(\.\d{3}){2,}$/;
/** Comes along when an amount is pasted. */
const CURRENCY = /^\s*([+-]?)\s*\p{Sc}|\p{Sc}\s*$/gu;

/**
 * A number as people write it: "1200.5", "$1,200.50", "1.200,50 €", "70,5". Undefined for everything else.
 * "1,200" is twelve hundred and "1.200" isn't, as everywhere in the window.
 */
export function readNumber(text: string): number | undefined {
  const digits = text
    .replace(CURRENCY, "$1")
    .trim()
    .replace(/(?<=\d)[\s'’](?=\d{3}(\D|$))/g, "");
  const plain = COMMAS.test(digits)
    ? digits.replaceAll(",", "")
    : POINTS.test(digits)
      ? digits.replaceAll(".", "").replace(",", ".")
      : digits.replace(",", ".");
  if (!/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(plain)) return undefined;
  const number = Number(plain);
  return Number.isFinite(number) ? number : undefined;
}
