import type { Options, Plugin } from "prettier";
import { format } from "prettier/standalone";

export type FormatterParser =
  | "typescript"
  | "babel"
  | "json"
  | "json-stringify"
  | "css"
  | "scss"
  | "less"
  | "html"
  | "vue"
  | "markdown"
  | "yaml";
export type FormatterOptions = Pick<
  Options,
  "semi" | "singleQuote" | "trailingComma" | "printWidth" | "tabWidth" | "useTabs" | "endOfLine"
>;

export interface FormatterRequest {
  code: string;
  parser: FormatterParser;
  options: FormatterOptions;
}

const scripts = () => [import("prettier/plugins/babel"), import("prettier/plugins/estree")];
const styles = () => [import("prettier/plugins/postcss")];

const pages = () => [import("prettier/plugins/html"), ...scripts(), ...styles()];

/** What each parser needs; pages and texts hold code of the other languages. */
const PLUGINS: Record<FormatterParser, () => Promise<unknown>[]> = {
  typescript: () => [import("prettier/plugins/typescript"), import("prettier/plugins/estree")],
  babel: scripts,
  json: scripts,
  "json-stringify": scripts,
  css: styles,
  scss: styles,
  less: styles,
  html: pages,
  vue: () => [import("prettier/plugins/typescript"), ...pages()],
  markdown: () => [import("prettier/plugins/markdown"), ...scripts(), ...styles()],
  yaml: () => [import("prettier/plugins/yaml")],
};

export async function formatText(
  code: string,
  parser: FormatterParser,
  options: FormatterOptions,
): Promise<string> {
  const plugins = (await Promise.all(PLUGINS[parser]())) as Plugin[];
  return format(code, { ...options, parser, plugins });
}
