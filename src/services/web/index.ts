/** The open web: pages as text, and a search. */
export * from "./pages.ts";
export * from "./search.ts";
