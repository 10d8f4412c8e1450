/** People as views show them. */

interface Named {
  name?: string | null | undefined;
  email?: string | null | undefined;
}

/** The name, else the address; "Someone" for a person who isn't known. */
export const personName = (person: Named | null | undefined, unknown = "Someone"): string =>
  person?.name?.trim() || person?.email?.trim() || unknown;

/** One or two capital letters, "?" when there is nothing to take them from. */
export function initialsFor(name = "", email = ""): string {
  const parts = (name.trim() || email.trim()).split(/[\s@.]+/).filter(Boolean);
  const initials = parts.slice(0, 2).map((part) => [...part][0]);
  return initials.join("").toUpperCase() || "?";
}
