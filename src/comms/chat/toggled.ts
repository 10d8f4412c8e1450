/** The list with the id at its end, or without it. One that is full takes no more. */
export const toggled = (ids: readonly string[], id: string, limit: number): string[] =>
  ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id].slice(0, limit);
