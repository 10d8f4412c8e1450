import { createHash } from "node:crypto";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import { isOffByFile } from "../../src/lib/mcp/config.ts";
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
  /** Though a file says that they are off. */
  on?: Switch[];
  /** Fingerprints of project servers that the user has let run. */
  accepted: string[];
}

const isSwitches = (value: unknown): value is Switches =>
  typeof value === "object" && value !== null && "off" in value && "accepted" in value;

/** Somebody else has declared it. */
const needsConsent = ({ isFromProject, def }: ConfiguredServer): boolean =>
  isFromProject || def.byOrganization === true;

/**
 * Two folders may name a server alike and hold different programs. Which of its tools are off changes nothing of what
 * is started.
 */
function fingerprint({ name, def, isFromProject }: ConfiguredServer, root: string): string {
  const { disabledTools: _, ...started } = def;
  return createHash("sha256")
    .update(JSON.stringify([isFromProject ? projectOf(root) : "", name, started]))
    .digest("base64url")
    .slice(0, 22);
}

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
    if (await this.isOff(server, root)) return "off";
    return (await this.isAccepted(server, root)) ? "on" : "new";
  }

  async isOff({ name, def }: ConfiguredServer, root: string): Promise<boolean> {
    const { off, on = [] } = await this.#file.read();
    const isMeant = (entry: Switch) => entry.name === name && isInside(entry.root, root);
    const isForced = on.some(isMeant);
    if (isOffByFile(def)) return off.some(isMeant) || !isForced;
    // The file's next "disabled" is a new word, of which the user's answer to this one knows nothing.
    if (isForced)
      await this.#file.update((switches) => ({
        ...switches,
        on: switches.on?.filter((entry) => !isMeant(entry)) ?? [],
      }));
    return off.some(isMeant);
  }

  /** Whether the user has agreed to the server's definition. One that is off may have got somebody else's meanwhile. */
  async isAccepted(server: ConfiguredServer, root: string): Promise<boolean> {
    return !needsConsent(server) || (await this.#file.read()).accepted.includes(fingerprint(server, root));
  }

  async accept(server: ConfiguredServer, root: string): Promise<void> {
    if (!needsConsent(server)) return;
    await this.#file.update((switches) => ({
      ...switches,
      accepted: [...new Set([...switches.accepted, fingerprint(server, root)])],
    }));
  }

  /** Has the user decide about a new one. */
  async decide(server: ConfiguredServer, root: string, mayStart: () => Promise<boolean>): Promise<void> {
    if ((await this.state(server, root)) !== "new") return;
    if (await mayStart()) await this.accept(server, root);
    else await this.turn(server, root, false);
  }

  async turn({ name, def }: ConfiguredServer, root: string, on: boolean): Promise<void> {
    await this.#file.update((switches) => {
      const others = (entry: Switch) => entry.name !== name || !isInside(entry.root, root);
      const [stillOff, stillOn] = [switches.off.filter(others), (switches.on ?? []).filter(others)];
      const entry = { root, name };
      return on
        ? { ...switches, off: stillOff, on: isOffByFile(def) ? [...stillOn, entry] : stillOn }
        : { ...switches, off: [...stillOff, entry], on: stillOn };
    });
  }
}
