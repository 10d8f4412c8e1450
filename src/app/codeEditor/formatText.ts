import type { Options } from "prettier";
import * as angular from "prettier/plugins/angular";
import * as babel from "prettier/plugins/babel";
import * as estree from "prettier/plugins/estree";
import * as glimmer from "prettier/plugins/glimmer";
import * as graphql from "prettier/plugins/graphql";
import * as html from "prettier/plugins/html";
import * as markdown from "prettier/plugins/markdown";
import * as postcss from "prettier/plugins/postcss";
import * as typescript from "prettier/plugins/typescript";
import * as yaml from "prettier/plugins/yaml";
import { format } from "prettier/standalone";

export type FormatterOptions = Pick<
  Options,
  "parser" | "semi" | "singleQuote" | "trailingComma" | "printWidth" | "tabWidth" | "useTabs" | "endOfLine"
>;

export interface FormatterRequest {
  code: string;
  options: FormatterOptions;
}

/** All of them for each text: pages, scripts and notes hold code of other languages. */
const plugins = [angular, babel, estree, glimmer, graphql, html, markdown, postcss, typescript, yaml];

/** Whether a block of code is still being written. The formatter would end it with the text, whatever comes below. */
function hasOpenBlock(notes: string): boolean {
  let open = "";
  for (const [, fence = "", rest = ""] of notes.matchAll(/^[^\S\n]*(`{3,}|~{3,})(.*)$/gm))
    if (!open) open = fence;
    else if (fence.startsWith(open) && !rest.trim()) open = "";
  return open !== "";
}

export async function formatText(code: string, options: FormatterOptions): Promise<string> {
  const isUnfinished = options.parser === "markdown" && hasOpenBlock(code);
  return isUnfinished ? code : format(code, { ...options, plugins });
}
