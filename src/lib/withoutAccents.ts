/** Letters that Unicode doesn't take for others with an accent. */
const OF_THEIR_OWN: Record<string, string> = {
  ł: "l",
  ø: "o",
  đ: "d",
  ħ: "h",
  ŧ: "t",
  ı: "i",
  ß: "ss",
  æ: "ae",
  œ: "oe",
};

/** For finding "José", "Łukasz" and "Müller" by the letters that every keyboard has. */
export const withoutAccents = (text: string): string =>
  text
    .normalize("NFD")
    // In other scripts such signs make other letters: a Japanese bus would be a lotus.
    .replace(/([\p{Script=Latin}\p{Script=Greek}])\p{M}+/gu, "$1")
    .normalize("NFC")
    .toLowerCase()
    .replace(/[łøđħŧıßæœ]/g, (letter) => OF_THEIR_OWN[letter] ?? letter);
