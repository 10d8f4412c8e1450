/** The server that makes pictures and reads aloud, as whoever runs the control plane sees and chooses it. */
import { createListeners } from "../../lib/listeners.ts";
import type { MediaServer, MediaServerChoice } from "../../lib/models/records.ts";
import { cloudRequest } from "./client.ts";

const PATH = "/v1/models/media";

export const fetchMediaServer = (): Promise<MediaServer> => cloudRequest(PATH);

const changes = createListeners();
/** Other things can be made from now on. Answers the function that ends it. */
export const onMediaServerChange = changes.add;
export const announceMediaServer = (): void => changes.notify();

/** Fails when the server doesn't answer or can do neither. */
export async function saveMediaServer(choice: MediaServerChoice): Promise<MediaServer> {
  const saved = await cloudRequest<MediaServer>(PATH, { method: "PUT", body: choice });
  announceMediaServer();
  return saved;
}
