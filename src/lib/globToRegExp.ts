/** "**" is anything and takes a "/" behind it along, "*" and "?" stay within a name, "{a,b}" is a choice. */
function patternOf(glob: string): string {
  return glob.replace(
    /\*\*(\/?)|[*?]|\{([^}]*)\}|\[[^\]]*\]|[.+^$()|\\{}[\]]/g,
    (part, slash?: string, choices?: string) => {
      if (part.startsWith("**")) return slash ? "(?:.*/)?" : ".*";
      if (part === "*") return "[^/]*";
      if (part === "?") return "[^/]";
      if (choices !== undefined) return `(?:${choices.split(",").map(patternOf).join("|")})`;
      return part.length > 1 ? part : `\\${part}`;
    },
  );
}

const MATCHES_NOTHING = /^(?!)/;

/** For whole paths, in their letter case. */
export function globToRegExp(glob: string): RegExp {
  try {
    return new RegExp(`^${patternOf(glob)}$`, "s");
  } catch {
    return MATCHES_NOTHING;
  }
}
