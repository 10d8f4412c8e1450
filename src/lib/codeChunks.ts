/** How a project's files are cut for the search by meaning. */

const INDEXED_EXTENSIONS = new Set(
  `ts tsx js jsx mjs cjs py rs go java rb php cs cpp cc c h hpp swift kt kts scala css scss sass less html vue
   svelte md mdx txt json yaml yml toml sql sh bash zsh graphql proto`.split(/\s+/),
);
/** Written by programs, or for them. */
const INDEX_SKIP_PATTERN = /\.min\.|(?:\.lock|package-lock\.json|pnpm-lock\.yaml|yarn\.lock)$/i;

/** Programs keep their sign-ins in such folders. Only these are known to hold a project's own texts. */
const HIDDEN_FOLDER = /(^|\/)\.(?!(github|gitlab|circleci|storybook|devcontainer)\/)[^/]+\//;

export function isIndexableFile(path: string): boolean {
  const extension = /\.([a-z\d]+)$/i.exec(path)?.[1]?.toLowerCase() ?? "";
  return INDEXED_EXTENSIONS.has(extension) && !INDEX_SKIP_PATTERN.test(path) && !HIDDEN_FOLDER.test(path);
}

const CHUNK_LINES = 60;

/** Parts without any text are left out. */
export function chunkForIndex(text: string): string[] {
  const lines = text.split("\n");
  const chunks: string[] = [];
  for (let at = 0; at < lines.length; at += CHUNK_LINES)
    chunks.push(lines.slice(at, at + CHUNK_LINES).join("\n"));
  return chunks.filter((chunk) => chunk.trim());
}
