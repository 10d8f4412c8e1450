/** What keeps a text from being looked at, in words. */
export const languageName = (language: string): string =>
  language.charAt(0).toUpperCase() + language.slice(1).replace(/script$/, "Script");

export const howToMend = (missing: string | undefined, name: string): string =>
  `Install ${missing}, so that errors, definitions and renaming work for ${name}.`;
