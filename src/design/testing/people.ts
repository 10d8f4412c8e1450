/** For tests of what two people edit together: their workspace, and connections that can be broken. */
import { vi } from "vitest";
import { WebSocket as NodeSocket } from "ws";
import { startTeam } from "../../../tarnwick-control-plane/testing/team.ts";
import { buildSettings } from "../../lib/buildSettings.ts";

/** All that were opened. */
export const sockets: NodeSocket[] = [];

/** The events of Node's own sockets aren't those of the test's document. */
class TestSocket extends NodeSocket {
  constructor(url: string) {
    super(url);
    // In a browser, a socket that is broken while it opens only closes; here it would throw.
    this.on("error", () => {});
    sockets.push(this);
  }
}

/** For a whole test file. */
export async function startPeople() {
  const { cloud, ada, bob } = await startTeam("Ada", "Bob");
  buildSettings.controlPlaneBase = cloud.url;
  vi.stubGlobal("WebSocket", TestSocket);
  return { cloud, ada, bob };
}

export { actAs as signIn } from "../../services/testing/actAs.ts";
