/** A numbered passage as models get it, to be cited by its number. */
export const sourceTag = (n: number, title: string, text: string): string =>
  `<source n="${n}" title="${title.replaceAll('"', "'")}">\n${text}\n</source>`;
