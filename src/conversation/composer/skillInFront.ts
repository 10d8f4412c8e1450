/** The text as the task of a skill, in place of the command that it began with. */
export const skillInFront = (skill: string, text: string): string =>
  `/${skill} ${text.replace(/^\/\S*\s*/, "")}`;
