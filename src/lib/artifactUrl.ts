/** Where pages registered with the bridge's `registerArtifact` are shown: an origin apart from the UI's. */
export const ARTIFACT_ORIGIN = "https://artifact.tarnwick.localhost";

/** Address for a frame that shows the registered page. */
export const artifactUrl = (id: string): string => `${ARTIFACT_ORIGIN}/${encodeURIComponent(id)}`;
