/** The model server behind all models, as whoever runs the control plane sees and chooses it. */
import { cloudRequest } from "./client.ts";
import { announceMediaServer } from "./mediaServer.ts";

export interface ModelServer {
  /** "": whatever runs on this computer. */
  url: string;
  has_key: boolean;
  /** Answers where no other is named; "": the server's first. */
  model: string;
  /** For people: "Ollama", "api.example.com". */
  name: string;
  /** Nothing is connected. */
  is_practice: boolean;
  models: string[];
}

export interface ModelServerChoice {
  url: string;
  /** Left out: the stored one. */
  key?: string | undefined;
  model: string;
}

const PATH = "/v1/models/server";

export const fetchModelServer = (): Promise<ModelServer> => cloudRequest(PATH);
/** Has it answer once. */
export const testModelServer = (
  choice: ModelServerChoice,
): Promise<{ name: string; model: string; models: string[] }> =>
  cloudRequest(`${PATH}/test`, { method: "POST", body: choice, transport: fetch });
export async function saveModelServer(choice: ModelServerChoice): Promise<ModelServer> {
  const saved = await cloudRequest<ModelServer>(PATH, { method: "PUT", body: choice });
  // It may make images as well.
  announceMediaServer();
  return saved;
}
