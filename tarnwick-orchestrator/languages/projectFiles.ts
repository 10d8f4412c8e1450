/** Which files the servers for TypeScript know: the open ones, and those of their projects. */
import { pathToFileURL } from "node:url";
import { ExecuteCommandRequest, type ProtocolConnection } from "vscode-languageserver-protocol/node";

/** A package, or the note that package managers leave when they are done; the settings of a project. */
export const OUTDATING_SCRIPTS =
  /[\\/](node_modules[\\/](@[^\\/]+[\\/])?([^\\/.@][^\\/]*|\.package-lock\.json|\.modules\.yaml|\.yarn-(integrity|state\.yml))|[jt]sconfig[^\\/]*\.json)$/;

/** Tells of one file after the other whether the server knows it, if those that it didn't know have been opened. */
export type KnownFiles = (file: string) => Promise<boolean>;

/** The application's own compiler names the project of a file. */
export async function filesOfProjects(connection: ProtocolConnection, asked: string): Promise<KnownFiles> {
  const projectOf = async (file: string) => {
    const textDocument = { uri: pathToFileURL(file).href };
    const found = await connection.sendRequest<{ configFilePath: string }>("custom/projectInfo", {
      textDocument,
    });
    return found.configFilePath;
  };
  const known = new Set([await projectOf(asked)]);
  return async (file) => {
    const project = await projectOf(file);
    const isKnown = project !== "" && known.has(project);
    known.add(project);
    return isKnown;
  };
}

/** A project's own compiler lists the files of an open one's project, with those of packages. */
export async function listProject(connection: ProtocolConnection, file: string): Promise<string[]> {
  const { body } = (await connection.sendRequest(ExecuteCommandRequest.type, {
    command: "typescript.tsserverRequest",
    arguments: ["projectInfo", { file, needFileNameList: true }],
  })) as { body?: { fileNames?: string[] } };
  return body?.fileNames ?? [];
}

/** The application's own lists those of all projects that it has open, through a door of its own. */
export async function listProjects(connection: ProtocolConnection): Promise<string[]> {
  // Only this needs it, and it takes a while to load.
  const { API } = await import("typescript/async");
  const { pipe } = await connection.sendRequest<{ pipe: string }>("custom/initializeAPISession", {});
  const compiler = await API.fromLSPConnection({ pipe });
  try {
    const snapshot = await compiler.getCurrentLanguageServerSnapshot();
    const files = await Promise.all(
      snapshot.getProjects().map(({ program }) => program.getSourceFileNames()),
    );
    return files.flat();
  } finally {
    await compiler.close();
  }
}

export async function filesOfProject(connection: ProtocolConnection, asked: string): Promise<KnownFiles> {
  const known = new Set<string>();
  const learn = async (file: string) => {
    for (const name of await listProject(connection, file)) known.add(name);
  };
  await learn(asked);
  let opened = "";
  return async (file) => {
    if (opened) await learn(opened);
    opened = known.has(file) ? "" : file;
    return !opened;
  };
}
