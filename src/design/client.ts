/** How the design page asks the cloud; each part has its calls in a `client.ts` of its own. */
import { CloudError, moduleRequest } from "../services/controlPlane/client.ts";

export const designRequest = moduleRequest("/v1/design");

/** Somebody else stored the board since the caller read it. */
export class BoardConflictError extends Error {
  override name = "BoardConflictError";
  /** The one that is stored now, where the cloud says it. */
  readonly version: number | undefined;
  constructor(version: number | undefined) {
    super("Someone else changed this board. Reload to see their changes.");
    this.version = version;
  }
}

export const boardsRequest: typeof designRequest = async (path, request) => {
  try {
    return await designRequest(path, request);
  } catch (error) {
    const { status, detail } = error instanceof CloudError ? error : {};
    if (status !== 409 || typeof detail !== "object" || detail === null) throw error;
    const version = Number((detail as { version?: unknown }).version ?? Number.NaN);
    throw new BoardConflictError(Number.isNaN(version) ? undefined : version);
  }
};
