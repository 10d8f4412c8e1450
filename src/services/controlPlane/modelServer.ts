/** The model server behind all models, as whoever runs the control plane sees and chooses it. */
import type { ModelServer, ModelServerChoice } from "../../lib/models/records.ts";
import { cloudRequest } from "./client.ts";
import { announceMediaServer } from "./mediaServer.ts";

const PATH = "/v1/models/server";

export const fetchModelServer = (): Promise<ModelServer> => cloudRequest(PATH);
/** Has it answer once. */
export const testModelServer = (
  choice: ModelServerChoice,
): Promise<{ name: string; model: string; models: string[] }> =>
  cloudRequest(`${PATH}/test`, { method: "POST", body: choice, transport: fetch });
export async function saveModelServer(choice: ModelServerChoice): Promise<ModelServer> {
  const saved = await cloudRequest<ModelServer>(PATH, { method: "PUT", body: choice });
  // The new server may make images as well.
  announceMediaServer();
  return saved;
}
