import { createHash } from "node:crypto";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import { createJsonFile } from "../../system/jsonFile.ts";
import { isInside } from "../workspace/roots.ts";
import type { ConfiguredServer } from "./serverConfig.ts";

/** For a folder and everything below it, such as an agent's own copy of it. */
interface Switch {
  root: string;
  name: string;
}

interface Switches {
  off: Switch[];
  /** Also where a file says that they are off. */
  on?: Switch[];
  /** Fingerprints of project servers that the user has let run. */
  accepted: string[];
}

const isSwitches = (value: unknown): value is Switches =>
  typeof value === "object" && value !== null && "off" in value && "accepted" in value;

/** Somebody else has declared it. */
const needsConsent = ({ isFromProject, def }: ConfiguredServer): boolean =>
  isFromProject || def.byOrganization === true;

/** Two folders may name a server alike and hold different programs. */
const fingerprint = ({ name, def, isFromProject }: ConfiguredServer, root: string): string =>
  createHash("sha256")
    .update(JSON.stringify([isFromProject ? projectOf(root) : "", name, def]))
    .digest("base64url")
    .slice(0, 22);

/**
 * Remembers which servers run. One that came with a folder starts only after the user has agreed: neither
 * opening somebody else's repository nor asking an agent about it must run its programs.
 */
export class ServerSwitches {
  readonly #file: ReturnType<typeof createJsonFile<Switches>>;

  constructor(file: string) {
    this.#file = createJsonFile<Switches>(file, {
      empty: () => ({ off: [], accepted: [] }),
      isValid: isSwitches,
      mode: 0o600,
    });
  }

  /** "new": came with the folder, and the user hasn't decided about it. */
  async state(server: ConfiguredServer, root: string): Promise<"on" | "off" | "new"> {
    const { off, on = [] } = await this.#file.read();
    const isMeant = (entry: Switch) => entry.name === server.name && isInside(entry.root, root);
    if (off.some(isMeant) || (server.def.disabled && !on.some(isMeant))) return "off";
    return (await this.isAccepted(server, root)) ? "on" : "new";
  }

  /** Also for one that is off: its definition may have changed since the user agreed to it. */
  async isAccepted(server: ConfiguredServer, root: string): Promise<boolean> {
    return !needsConsent(server) || (await this.#file.read()).accepted.includes(fingerprint(server, root));
  }

  async accept(server: ConfiguredServer, root: string): Promise<void> {
    if (!needsConsent(server)) return;
    await this.#file.update((switches) => {
      const accepted = [...new Set([...switches.accepted, fingerprint(server, root)])];
      return accepted.length === switches.accepted.length ? null : { ...switches, accepted };
    });
  }

  async turn(name: string, root: string, on: boolean): Promise<void> {
    await this.#file.update((switches) => {
      const others = (entry: Switch) => entry.name !== name || !isInside(entry.root, root);
      const [stillOff, stillOn] = [switches.off.filter(others), (switches.on ?? []).filter(others)];
      const entry = { root, name };
      return on
        ? { ...switches, off: stillOff, on: [...stillOn, entry] }
        : { ...switches, off: [...stillOff, entry], on: stillOn };
    });
  }
}
