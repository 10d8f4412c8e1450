/** A file or command name made of the user's words: a-z, 0-9 and "-" only. */
export function slug(text: string, fallback: string, maxLength = 48): string {
  const plain = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  return plain.slice(0, maxLength) || fallback;
}
