/** Sorts names as people count: "Plan 9" before "Plan 10". A `localeCompare` with options takes many times as long. */
export const { compare: compareNames } = new Intl.Collator("en", { numeric: true });
