/** Without the signs of notes of which formatters have their own: those of lists, tables and stressed words, and ends of elements. */
const plain = (text: string) =>
  text
    .replace(/^(?:[^\S\n]|>)*(?:[-*+_]+|\d+[.)])(?=\s|$)|<\/[^<>]*>/gm, "")
    .replace(/^[^\S\n]*\|.*/gm, (row) => row.replace(/[|:-]+/g, " "))
    .replace(/(?<![\w*])([*_]{1,3})(?=\S)([^\n]{0,200}?\S)\1(?![\w*])/g, "$2");

/** Formatters write numbers in their own way, and colours in small letters. */
export const wordsOf = (text: string): string =>
  (
    plain(text)
      .toLowerCase()
      .match(/\p{L}+|\d*\.?\d+/gu) ?? []
  )
    .map((word) => (/\d/.test(word) ? Number(word) : word))
    .join(" ");
