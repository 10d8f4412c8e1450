const DECLARATION =
  /export\s+(?:default\s+)?(?:async\s+)?(?:function|class|const|let|var|interface|type|enum)\s+([A-Za-z_$][\w$]*)/g;
const LIST = /export\s*\{([^}]*)\}/g;
const NAME = /^[A-Za-z_$][\w$]*$/;

/** The names that a script offers to others: those of declarations first, then those of lists. */
export function exportedSymbols(text: string): string[] {
  const declared = Array.from(text.matchAll(DECLARATION), ([, name = ""]) => name);
  const listed = Array.from(text.matchAll(LIST), ([, names = ""]) => names.split(","))
    .flat()
    .map(
      (name) =>
        name
          .trim()
          .split(/\s+as\s+/)
          .at(-1) ?? "",
    )
    .filter((name) => NAME.test(name));
  return [...new Set([...declared, ...listed])];
}
