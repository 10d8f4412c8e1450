import { homedir } from "node:os";
import path from "node:path";
import { expandMcpText, type McpServerDef } from "../../src/lib/mcp/config.ts";

export class MissingSecret extends Error {}

export interface ReferenceSources {
  root: string;
  env: Record<string, string | undefined>;
  /** null when no such secret is stored. */
  secret: (name: string) => string | null;
}

export function expandText(text: string, { root, env, secret }: ReferenceSources): string {
  // Other programs ask the user for these at the start. As it stands, it would be sent as the password.
  const [input] = /\$\{input:[^}]*\}/.exec(text) ?? [];
  if (input)
    throw new Error(`Tarnwick doesn't ask for ${input}. Write \${secret:NAME} there, and set it here.`);
  const plain: Record<string, string> = {
    userHome: homedir(),
    workspaceFolder: root,
    workspaceFolderBasename: path.basename(root),
    pathSeparator: path.sep,
    "/": path.sep,
  };
  return expandMcpText(text, ({ kind, name }) => {
    if (kind === "env") return env[name] ?? "";
    if (kind === "plain") return plain[name] ?? env[name];
    const value = secret(name);
    if (value === null) throw new MissingSecret(`The secret ${name} isn't set.`);
    return value;
  });
}

const expandValues = (values: Record<string, string> | undefined, sources: ReferenceSources) =>
  values &&
  Object.fromEntries(Object.entries(values).map(([key, value]) => [key, expandText(value, sources)]));

/** Most programs take an empty variable for a wrong value, not for one that isn't set. */
const withoutEmpty = (values: Record<string, string> | undefined) =>
  values && Object.fromEntries(Object.entries(values).filter(([, value]) => value !== ""));

/** The definition as it is run. Throws `MissingSecret`. */
export function expandDefinition(def: McpServerDef, sources: ReferenceSources): McpServerDef {
  const expand = (text: string | undefined) => text && expandText(text, sources);
  return {
    ...def,
    command: expand(def.command),
    args: def.args?.map((arg) => expandText(arg, sources)),
    url: expand(def.url),
    env: withoutEmpty(expandValues(def.env, sources)),
    headers: expandValues(def.headers, sources),
  };
}
