import { homedir } from "node:os";
import path from "node:path";
import type { McpServerDef } from "./serverConfig.ts";

export class MissingSecret extends Error {}

export interface ReferenceSources {
  root: string;
  env: Record<string, string | undefined>;
  /** null when no such secret is stored. */
  secret: (name: string) => string | null;
}

/** Replaces the `${…}` references of a text. What they give is taken literally, not searched again. */
export function expandText(text: string, { root, env, secret }: ReferenceSources): string {
  const plain: Record<string, string> = {
    userHome: homedir(),
    workspaceFolder: root,
    workspaceFolderBasename: path.basename(root),
    pathSeparator: path.sep,
    "/": path.sep,
  };
  return text.replaceAll(
    /\$\{(?:(secret|env):)?([A-Za-z_]\w*|\/)\}/g,
    (reference, kind: string, name: string) => {
      if (kind === "secret") {
        const value = secret(name);
        if (value === null) throw new MissingSecret(`The secret ${name} isn't set.`);
        return value;
      }
      const value = kind ? undefined : plain[name];
      return value ?? env[name] ?? (kind ? "" : reference);
    },
  );
}

const expandValues = (values: Record<string, string> | undefined, sources: ReferenceSources) =>
  values &&
  Object.fromEntries(Object.entries(values).map(([key, value]) => [key, expandText(value, sources)]));

/** The definition as it is run. Throws `MissingSecret`. */
export function expandDefinition(def: McpServerDef, sources: ReferenceSources): McpServerDef {
  const expand = (text: string | undefined) => text && expandText(text, sources);
  return {
    ...def,
    command: expand(def.command),
    args: def.args?.map((arg) => expandText(arg, sources)),
    url: expand(def.url),
    env: expandValues(def.env, sources),
    headers: expandValues(def.headers, sources),
  };
}
