/** One argument of a POSIX shell command line. */
export function quoteShellArg(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}
