/** Long enough to answer a question from, short enough that six of them fit beside a conversation. */
const PASSAGE = 1200;

/** Cuts a document at its paragraphs; one that is too long at a sentence, else at a space. */
export function splitIntoPassages(text: string): string[] {
  const passages: string[] = [];
  let passage = "";
  for (const paragraph of text.replace(/\r\n?/g, "\n").split(/\n\s*\n/)) {
    for (const part of cutLong(paragraph.trim())) {
      if (passage && passage.length + part.length + 2 > PASSAGE) {
        passages.push(passage);
        passage = "";
      }
      passage += passage ? `\n\n${part}` : part;
    }
  }
  return passage ? [...passages, passage] : passages;
}

function cutLong(paragraph: string): string[] {
  const parts: string[] = [];
  let start = 0;
  while (paragraph.length - start > PASSAGE) {
    const piece = paragraph.slice(start, start + PASSAGE);
    const sentence = Math.max(...[". ", "! ", "? ", "\n", "。"].map((mark) => piece.lastIndexOf(mark)));
    const cut = sentence > PASSAGE / 2 ? sentence : piece.lastIndexOf(" ");
    const length = cut > 0 ? cut + 1 : PASSAGE;
    parts.push(paragraph.slice(start, start + length).trim());
    start += length;
  }
  parts.push(paragraph.slice(start).trim());
  return parts.filter(Boolean);
}
