/** Markdown without its marks. */
export const plainText = (markdown: string): string =>
  markdown
    .replace(/^ {0,3}(?:`{3,}|~{3,}|#{1,6} |> ?).*$/gm, (line) => line.replace(/^ *[`~#>]+ ?/, ""))
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, "$1")
    .replace(/[*`]+/g, "");
