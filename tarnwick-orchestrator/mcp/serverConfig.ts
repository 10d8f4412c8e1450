import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { projectOf } from "../../src/lib/agentWorktrees.ts";
import {
  addMcpServer,
  faultOfMcpName,
  faultOfMcpServer,
  MCP_FILES,
  type McpServerDef,
  readMcpFile,
} from "../../src/lib/mcp/config.ts";
import { changeMcpFile } from "../../src/lib/mcp/editFile.ts";
import { RequestError } from "../requestError.ts";
import { changeText } from "../workspace/files.ts";

const ORGANIZATION_FILE = ".tarnwick/mcp.json";

export interface ConfiguredServer {
  name: string;
  def: McpServerDef;
  /** Why the definition can't be used; "" when it can. */
  fault: string;
  /** Came with the folder, so perhaps from somebody else. */
  isFromProject: boolean;
}

/**
 * Declares a server that the organisation wants among the user's own, or takes it away again (null). One that the user
 * has declared stays.
 */
export async function writeOrganizationServer(name: string, def: McpServerDef | null): Promise<void> {
  const fault = faultOfMcpName(name) ?? (def && faultOfMcpServer(def));
  if (fault) throw new RequestError(400, `${name}: ${fault}`);
  const shown = `~/${ORGANIZATION_FILE}`;
  await changeText(path.join(homedir(), ORGANIZATION_FILE), shown, (stored) =>
    changeMcpFile(shown, stored, (servers) => {
      const { [name]: present, ...others } = servers;
      if (present && !present.byOrganization) return servers;
      return def ? { ...others, [name]: { ...def, byOrganization: true } } : present ? others : servers;
    }),
  );
}

/** In an agent's own copy, too, the project's file counts as it stands now: the copy has only what was committed. */
const readDeclared = (file: string, folder: string): Promise<string | null> =>
  readFile(path.join(projectOf(folder), file), "utf8").catch(() => null);

/** Files that are being written, in conflict or broken, as the user knows them: what they name isn't known then. */
export async function listUnreadFiles(root: string): Promise<string[]> {
  const files = [homedir(), root].flatMap((folder) =>
    MCP_FILES.map(async (file) => {
      const text = await readDeclared(file, folder);
      const isRead = text === null || readMcpFile(text) !== null;
      return isRead ? [] : [folder === root ? file : `~/${file}`];
    }),
  );
  return (await Promise.all(files)).flat();
}

/** The user's files, then the project's. */
export async function loadServers(root: string): Promise<ConfiguredServer[]> {
  const servers = new Map<string, ConfiguredServer>();
  for (const folder of [homedir(), root]) {
    for (const file of MCP_FILES) {
      const entries = Object.entries(readMcpFile((await readDeclared(file, folder)) ?? "") ?? {});
      for (const [name, written] of entries) {
        addMcpServer(servers, name, written, (declared) => {
          const fault = faultOfMcpName(name) ?? faultOfMcpServer(declared) ?? "";
          // Of one that can't be used nothing is trusted to have its shape.
          return { name, def: fault ? {} : declared, fault, isFromProject: folder !== homedir() };
        });
      }
    }
  }
  return [...servers.values()];
}
