/** The server that makes pictures and reads aloud, as whoever runs the control plane sees and chooses it. */
import { createListeners } from "../../lib/listeners.ts";
import { cloudRequest } from "./client.ts";

interface MediaNames {
  /** "": the chat models' server, if it can do that. */
  url: string;
  /** "": what the server lists. */
  image_model: string;
  voice_model: string;
  /** US dollars for a picture; null: nobody has said. */
  image_price: number | null;
  /** The same for a million characters. */
  voice_price: number | null;
}

export interface MediaServer extends MediaNames {
  has_key: boolean;
  /** Null: it doesn't answer. */
  name: string | null;
  /** Nothing is connected. */
  is_practice: boolean;
  images: string[];
  voice: string | null;
}

export interface MediaServerChoice extends MediaNames {
  /** Left out: the stored one. */
  key?: string | undefined;
}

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
