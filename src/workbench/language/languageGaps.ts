import type { LanguageGap } from "../../services/orchestrator/languageServers.ts";

/** What keeps a text from being looked at, in words. */
export const languageName = (language: string): string =>
  language.charAt(0).toUpperCase() + language.slice(1).replace(/script$/, "Script");

export const howToMend = ({ missing, hasFailed }: LanguageGap, name: string): string =>
  hasFailed
    ? `Nothing checks ${name} now: ${missing} has ended by itself. If it does so again, install it anew.`
    : `Install ${missing}, so that errors, definitions and renaming work for ${name}.`;
