/** Addresses and numbers that name a person, found by their form. */

function isCardNumber(text: string): boolean {
  const digits = [...text.replace(/\D/g, "")].reverse().map(Number);
  const sum = digits.reduce((total, digit, place) => {
    const value = place % 2 ? digit * 2 : digit;
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}

/** International bank account numbers carry their own check digits. */
function isBankAccount(text: string): boolean {
  const compact = text.replaceAll(" ", "");
  const moved = compact.slice(4) + compact.slice(0, 4);
  const number = moved.replace(/[A-Z]/g, (letter) => String(letter.charCodeAt(0) - 55));
  return BigInt(number) % 97n === 1n;
}

const isDate = (text: string) => /^\d\d-\d\d-\d{4}\b/.test(text);

const DETAILS: [name: string, form: RegExp, isOne?: (text: string) => boolean][] = [
  ["email", /(?<![\w.+-])[\w.+-]{1,64}@[a-z\d-]{1,63}(?:\.[a-z\d-]{1,63}){1,8}/gi],
  ["bank account", /\b[A-Z]{2}\d{2}(?: ?[A-Z\d]{4}){2,7}(?: ?[A-Z\d]{1,3})?\b/g, isBankAccount],
  ["card number", /(?<![\w.-])\d(?:[ -]?\d){12,18}(?![\w-])/g, isCardNumber],
  ["ID number", /(?<![\w-])\d{3}-\d{2}-\d{4}(?![\w-])/g],
  // With a country code or the leading zero of a national one; in pairs; in the North American form.
  ["phone", /(?<![\w.]|\d )(?:\+|\(?0)(?:[ ()/-]{0,3}\d){8,14}(?![\w-])/g, (text) => !isDate(text)],
  ["phone", /(?<![\w.])0\d(?:\.\d\d){4}(?![\w.])/g],
  ["phone", /(?<![\w.-])(?:1[ .-])?(?:\(\d{3}\) ?|\d{3}[ .-])\d{3}[ .-]\d{4}(?![\w-])/g],
];

export function removePersonalDetails(text: string): { text: string; removed: number } {
  let removed = 0;
  const cleaned = DETAILS.reduce(
    (rest, [name, form, isOne]) =>
      rest.replace(form, (found) => {
        if (isOne && !isOne(found)) return found;
        removed++;
        return `[${name} removed]`;
      }),
    text,
  );
  return { text: cleaned, removed };
}
