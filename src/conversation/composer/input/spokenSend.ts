const plain = (text: string) => text.toLowerCase().replace(/[\s.,!?]+/g, " ");

/** The dictated text without the phrase at its end that sends it; null when it doesn't end with one. */
export function withoutSendPhrase(text: string, phrases: readonly string[]): string | null {
  const spoken = ` ${plain(text).trim()}`;
  const said = phrases.map((phrase) => plain(phrase).trim()).filter(Boolean);
  const phrase = said.sort((a, b) => b.length - a.length).find((words) => spoken.endsWith(` ${words}`));
  if (!phrase) return null;
  // Counted in words, since the recogniser puts marks between them as it likes.
  const words = text.trim().split(/\s+/);
  return words.slice(0, words.length - phrase.split(" ").length).join(" ");
}
