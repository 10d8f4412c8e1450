/** Where pages registered with the bridge's `registerArtifact` are shown: an origin apart from the UI's. */
export const ARTIFACT_ORIGIN = "https://artifact.tarnwick.localhost";

/**
 * What a registered page may load: itself and the libraries beside it. Code that a model wrote may hold what it has
 * read, and whoever got words into that could have them sent away.
 */
export const ARTIFACT_CSP =
  "default-src 'self' data: blob: 'unsafe-inline' 'unsafe-eval'; form-action 'none'";

/** Address for a frame that shows the registered page. */
export const artifactUrl = (id: string): string => `${ARTIFACT_ORIGIN}/${encodeURIComponent(id)}`;
