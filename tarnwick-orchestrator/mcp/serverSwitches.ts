import { createHash } from "node:crypto";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import { isOffByFile } from "../../src/lib/mcp/config.ts";
import { changedScripts, type ProjectScript, withScripts } from "../../src/lib/projectScripts.ts";
import { createJsonFile } from "../../system/jsonFile.ts";
import { findProjectScripts } from "../workspace/projectScripts.ts";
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
  /** By the same, what the project's files held that they start. */
  files?: Record<string, readonly string[]>;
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

/** The files of the project that the server consists of. */
const scriptsOf = async ({ def, isFromProject }: ConfiguredServer, root: string): Promise<ProjectScript[]> =>
  isFromProject ? findProjectScripts([def.command ?? "", ...(def.args ?? [])].join(" "), root) : [];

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

  /** Also for one that is off: its definition, or its program in the project, may have changed since. */
  async isAccepted(server: ConfiguredServer, root: string): Promise<boolean> {
    if (!needsConsent(server)) return true;
    const print = fingerprint(server, root);
    const { accepted, files } = await this.#file.read();
    if (!accepted.includes(print)) return false;
    const found = await scriptsOf(server, root);
    if (changedScripts(files?.[print], found).length > 0) return false;
    await this.#keep(print, found);
    return true;
  }

  async accept(server: ConfiguredServer, root: string): Promise<void> {
    if (needsConsent(server)) await this.#keep(fingerprint(server, root), await scriptsOf(server, root));
  }

  #keep(print: string, found: readonly ProjectScript[]): Promise<void> {
    return this.#file.update((switches) => {
      const known = switches.files?.[print];
      const next = withScripts(known ?? [], found);
      if (switches.accepted.includes(print) && next === known) return null;
      const accepted = [...new Set([...switches.accepted, print])];
      return { ...switches, accepted, files: { ...switches.files, [print]: next } };
    });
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
