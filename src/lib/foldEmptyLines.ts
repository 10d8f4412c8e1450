/** Lines in which nothing can be seen, whatever they hold. */
const UNSEEN = /^[\s\p{Cf}\p{Cc}\u115f\u1160\u2800\u3164\uffa0]*$/u;
/** Fewer stand between paragraphs. */
const FEWEST = 3;

/** Tells how many empty lines there are instead of showing them, so that what follows isn't pushed out of sight. */
export function foldEmptyLines(text: string): string {
  const lines: string[] = [];
  let empty: string[] = [];
  const close = () => {
    lines.push(...(empty.length < FEWEST ? empty : [`(${empty.length} empty lines)`]));
    empty = [];
  };
  for (const line of text.split(/\r\n|[\n\r\v\f\u0085\u2028\u2029]/)) {
    if (UNSEEN.test(line)) empty.push(line);
    else {
      close();
      lines.push(line);
    }
  }
  close();
  return lines.join("\n");
}
