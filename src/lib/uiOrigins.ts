/** The origin of the application's own pages, as requests name it. */
export const UI_ORIGIN = "https://bundle.tarnwick.localhost";

/** Whoever has the port would be taken for the application, so it counts only while the UI itself is developed there. */
const DEVELOPMENT_ORIGIN = "http://localhost:5180";

export const uiOrigins = (env: Record<string, string | undefined>): string[] =>
  env.TARNWICK_UI_DEV === "1" ? [UI_ORIGIN, DEVELOPMENT_ORIGIN] : [UI_ORIGIN];
