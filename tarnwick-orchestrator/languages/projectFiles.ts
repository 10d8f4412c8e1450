/** Which files the servers for TypeScript know: the open ones, and those of their projects. */
import { pathToFileURL } from "node:url";
import { ExecuteCommandRequest, type ProtocolConnection } from "vscode-languageserver-protocol/node";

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

/** A project's own compiler lists the files of an open one's project. */
export async function filesOfProject(connection: ProtocolConnection, asked: string): Promise<KnownFiles> {
  const known = new Set<string>();
  const learn = async (file: string) => {
    const { body } = (await connection.sendRequest(ExecuteCommandRequest.type, {
      command: "typescript.tsserverRequest",
      arguments: ["projectInfo", { file, needFileNameList: true }],
    })) as { body?: { fileNames?: string[] } };
    for (const name of body?.fileNames ?? []) known.add(name);
  };
  await learn(asked);
  let opened = "";
  return async (file) => {
    if (opened) await learn(opened);
    opened = known.has(file) ? "" : file;
    return !opened;
  };
}
