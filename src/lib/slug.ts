/** A file or command name made of the user's words: a-z, 0-9 and "-" only. */
export function slug(text: string, fallback: string, maxLength = 48): string {
  const plain = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  return plain.slice(0, maxLength) || fallback;
}

/** The name, with a number when something else has it: words without Latin letters all give the same slug. */
export async function freeSlug(name: string, isTaken: (name: string) => Promise<boolean>): Promise<string> {
  let free = name;
  for (let number = 2; await isTaken(free); number++) free = `${name}-${number}`;
  return free;
}
