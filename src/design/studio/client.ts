/** The studio's tools, its runs, and how they are waited for. */
import type {
  DesignAsset,
  StudioCatalog,
  StudioJob,
  StudioReply,
  StudioRequest,
} from "../../lib/design/records.ts";
import { wait } from "../../lib/wait.ts";
import { designRequest } from "../client.ts";

export const getStudioCatalog = (): Promise<StudioCatalog> => designRequest("/studio");

/** Several pictures may take minutes, longer than the shell waits. */
export const runStudioTool = (body: StudioRequest): Promise<StudioReply> =>
  designRequest("/studio/run", { method: "POST", body, transport: fetch });

const getStudioJob = (id: string): Promise<StudioJob> =>
  designRequest(`/studio/jobs/${encodeURIComponent(id)}`);

const LOOK_AGAIN_MS = 4000;
/** Twelve minutes. */
const MOST_LOOKS = 180;

export async function waitForStudioJob(id: string): Promise<DesignAsset[]> {
  for (let look = 0; look < MOST_LOOKS; look++) {
    const { status, asset, assets, error } = await getStudioJob(id);
    if (status === "done" && asset) return assets ?? [asset];
    if (status === "failed") throw new Error(error ?? "That one didn't finish — try again.");
    await wait(LOOK_AGAIN_MS);
  }
  throw new Error("Still working — check your library later.");
}

export const assetsOf = async ({ job, assets = [] }: StudioReply): Promise<DesignAsset[]> =>
  job ? waitForStudioJob(job) : assets;

/** A run to its end, however long it takes. */
export const makeAssets = async (request: StudioRequest): Promise<DesignAsset[]> =>
  assetsOf(await runStudioTool(request));
