/** The cloud's side of remote control: this computer as a device that paired phones can reach. */
import type { RemoteAgentSnapshot, RemoteDevice, RemoteWork } from "../../lib/phone/records.ts";
import { type CloudRequest, cloudRequest } from "../../services/controlPlane/client.ts";

/**
 * The calls below share this base path and operation name. `path` is appended as it stands, so
 * callers encode the ids in it themselves.
 */
function remoteRequest<T>(path: string, method: CloudRequest["method"], body: unknown): Promise<T> {
  return cloudRequest<T>(`/v1/remote/devices${path}`, { method, body, operation: "remote control" });
}
/**
 * Keeps an id within one segment of the path: a slash in it becomes %2F.
 */
const part = encodeURIComponent;

export const registerRemoteDevice = async (device: RemoteDevice): Promise<string> =>
  (await remoteRequest<{ id: string }>("", "POST", device)).id;

/**
 * The answer carries the pairings and commands that phones ask for. An empty list of agents takes
 * back what was sent before.
 */
export const putRemoteSnapshot = (deviceId: string, agents: RemoteAgentSnapshot[]): Promise<RemoteWork> =>
  remoteRequest(`/${part(deviceId)}/snapshot`, "PUT", { agents });

export const decideRemotePairing = (deviceId: string, pairingId: string, approve: boolean): Promise<void> =>
  remoteRequest(`/${part(deviceId)}/pairings/${part(pairingId)}/decide`, "POST", { approve });

/**
 * The reason is cut to 300 characters and stays empty when none is given.
 */
export const reportRemoteCommand = (
  deviceId: string,
  commandId: string,
  ok: boolean,
  error = "",
): Promise<void> =>
  remoteRequest(`/${part(deviceId)}/commands/${part(commandId)}/result`, "POST", {
    ok,
    error: error.slice(0, 300),
  });
