/*
 * Formats a text with prettier and gives back the original where the result has ended a block that
 * the writer still has open. The language comes from the file name or the parser in the options. A
 * text that prettier can't parse makes the promise reject, so callers need an answer of their own
 * for that.
 */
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
import { hasEndedBlocks } from "./endedBlocks.ts";

export type FormatterOptions = Pick<
  Options,
  | "filepath"
  | "parser"
  | "semi"
  | "singleQuote"
  | "trailingComma"
  | "printWidth"
  | "proseWrap"
  | "objectWrap"
  | "tabWidth"
  | "useTabs"
  | "endOfLine"
>;

/**
 * Sent to a worker as a message, so it can hold plain data only; the plugins, which contain
 * functions, are added on the other side.
 */
export interface FormatterRequest {
  code: string;
  options: FormatterOptions;
}

/** All of them for each text: pages, scripts and notes hold code of other languages. */
const plugins = [angular, babel, estree, glimmer, graphql, html, markdown, postcss, typescript, yaml];

export async function formatText(code: string, options: FormatterOptions): Promise<string> {
  // The standalone build brings no parsers along and depends on the plugins handed to it.
  const formatted = await format(code, { ...options, plugins });
  return hasEndedBlocks(code, formatted) ? code : formatted;
}
