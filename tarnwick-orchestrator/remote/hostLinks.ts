import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import type { Server } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import type { HostLink, HostPort } from "../../src/lib/orchestratorApi.ts";
import { type GuardedPort, openGuardedPort } from "../../system/guardedPort.ts";
import type { CloudPlace } from "../codeIndex/indexCalls.ts";
import { RequestError } from "../requestError.ts";
import { createModelDoor } from "./modelDoor.ts";

interface OpenLink {
  models: Server;
  ports: GuardedPort[];
}

/**
 * This computer's ends of the tunnels to other computers. ssh connects socket files in a folder that only this user
 * may enter; the window reaches them through guarded ports.
 */
export class HostLinks {
  readonly #models: CloudPlace;
  readonly #cloud: CloudPlace;
  /** By the folder. */
  readonly #links = new Map<string, OpenLink>();

  constructor(models: CloudPlace, cloud: CloudPlace) {
    this.#models = models;
    this.#cloud = cloud;
  }

  async open(host: string): Promise<HostLink> {
    // Short: the path of a socket file may have some hundred characters at most.
    const folder = await mkdtemp(path.join(tmpdir(), "tw-"));
    const models = createModelDoor(this.#models, this.#cloud, host);
    await once(models.listen(path.join(folder, "models")), "listening");
    this.#links.set(folder, { models, ports: [] });
    return { folder };
  }

  /** A port for one of the folder's sockets; another one when the wanted one is taken. */
  async addPort(folder: string, socket: string, wanted: number): Promise<HostPort> {
    const link = this.#links.get(folder);
    if (!link) throw new RequestError(404, "There is no such connection.");
    const port = await openGuardedPort(wanted, path.join(folder, socket));
    link.ports.push(port);
    return { port: port.port };
  }

  async close(folder: string): Promise<void> {
    const link = this.#links.get(folder);
    if (!link) return;
    this.#links.delete(folder);
    for (const port of link.ports) port.close();
    link.models.close();
    link.models.closeAllConnections();
    await rm(folder, { recursive: true, force: true });
  }

  async closeAll(): Promise<void> {
    await Promise.all([...this.#links.keys()].map((folder) => this.close(folder)));
  }
}
