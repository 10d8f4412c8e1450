/** Language ids of the code editor by file name. */
const BY_NAME = index({
  dockerfile: "dockerfile dockerfile.dev containerfile",
  shell: "makefile gnumakefile .env .bashrc .zshrc .profile",
  plaintext: ".gitignore .gitattributes go.sum",
  ini: ".gitconfig .editorconfig .npmrc",
  toml: "cargo.lock",
  go: "go.mod",
  cmake: "cmakelists.txt",
  ruby: "gemfile rakefile",
  json: ".prettierrc .babelrc",
});

/**
 * Extensions stand here in lower case and without their dot, as `extensionOf` gives them for a
 * name that `fileNameOf` has lowered.
 */
const BY_EXTENSION = index({
  typescript: "ts tsx mts cts",
  javascript: "js jsx mjs cjs",
  json: "json jsonc json5 map",
  html: "html htm xhtml vue svelte erb",
  css: "css styl",
  scss: "scss sass",
  less: "less",
  markdown: "md markdown",
  mdx: "mdx",
  restructuredtext: "rst",
  latex: "tex",
  toml: "toml",
  yaml: "yaml yml",
  ini: "ini cfg conf properties",
  xml: "xml xsl xsd svg plist csproj xaml",
  graphql: "graphql gql",
  protobuf: "proto",
  shell: "sh bash zsh fish ksh",
  powershell: "ps1 psm1 psd1",
  bat: "bat cmd",
  rust: "rs",
  go: "go",
  c: "c h",
  cpp: "cpp cxx cc hpp hh hxx ino",
  csharp: "cs",
  fsharp: "fs fsi fsx",
  swift: "swift",
  "objective-c": "m mm",
  wgsl: "wgsl",
  systemverilog: "sv svh",
  vhdl: "vhd vhdl",
  java: "java groovy gradle",
  kotlin: "kt kts",
  scala: "scala sc",
  clojure: "clj cljs cljc",
  python: "py pyw pyi",
  ruby: "rb",
  php: "php phtml",
  perl: "pl pm",
  lua: "lua",
  r: "r",
  julia: "jl",
  dart: "dart",
  elixir: "ex exs",
  coffeescript: "coffee",
  sql: "sql",
  mysql: "mysql",
  pgsql: "pgsql",
  hcl: "tf tfvars hcl",
  bicep: "bicep",
  handlebars: "hbs handlebars",
  pug: "pug jade",
  twig: "twig",
  liquid: "liquid",
  razor: "razor cshtml",
  sol: "sol",
  postiats: "dats",
  pascal: "pas",
  scheme: "lisp scm",
  st: "st",
  apex: "apex cls",
  abap: "abap",
  cmake: "cmake",
});

/**
 * Turns each list round: `json: "json jsonc"` becomes json → json and jsonc → json. A name listed
 * twice would take the id of its last entry. The tables above call this while the module loads,
 * which works because a function declaration is hoisted.
 */
function index(names: Record<string, string>): Map<string, string> {
  return new Map(Object.entries(names).flatMap(([id, list]) => list.split(" ").map((name) => [name, id])));
}

/** Where the highlighter has a grammar of its own, or another name for it. */
const GRAMMARS_BY_EXTENSION = index({
  tsx: "tsx",
  jsx: "jsx",
  vue: "vue",
  svelte: "svelte",
  sass: "sass",
  rst: "rst",
  "system-verilog": "sv svh",
  sql: "mysql pgsql",
  solidity: "sol",
});

/** For code that is shown in colours and not edited. */
export const highlightLangForPath = (path: string): string =>
  GRAMMARS_BY_EXTENSION.get(extensionOf(fileNameOf(path))) ?? languageForPath(path);

const fileNameOf = (path: string) => path.split("/").pop()?.toLowerCase() ?? "";
/**
 * What follows the last dot: "a.test.ts" gives "ts", and ".gitignore" gives "gitignore".
 */
const extensionOf = (name: string) => (name.includes(".") ? name.slice(name.lastIndexOf(".") + 1) : "");

/** For the code editor. */
export function languageForPath(path: string): string {
  const name = fileNameOf(path);
  // Whole names go first, as their extensions would mislead or say nothing: "CMakeLists.txt" is
  // cmake here, while "txt" is in no table and would end as plaintext.
  const known = BY_NAME.get(name);
  if (known) return known;
  // Variants such as "Dockerfile.prod" would otherwise be looked up by "prod". The prefix also
  // wins over a known extension.
  if (name.startsWith("dockerfile")) return "dockerfile";
  // Likewise ".env.local", whose extension would be "local".
  if (name.startsWith(".env")) return "shell";
  return BY_EXTENSION.get(extensionOf(name)) ?? "plaintext";
}
