/*
 * Puts together a scripted model server, a service that sends its model requests there, and
 * folders made for the two of them. The model starts first because the service needs its address.
 */
import {
  type ModelBody,
  type ScriptedModel,
  type ScriptedReply,
  startScriptedModel,
} from "./scriptedModel.ts";
import { startTestService, type TestClient, type TestFolders, testFolders } from "./testService.ts";

export interface ScriptedService {
  folders: TestFolders;
  model: ScriptedModel;
  client: TestClient;
  stop: () => Promise<void>;
}

/** A service in folders of its own whose agents do what the script says. */
export async function startScriptedService(
  script: (body: ModelBody, index: number) => ScriptedReply,
): Promise<ScriptedService> {
  const folders = testFolders();
  const model = await startScriptedModel(script);
  const { client, stop } = await startTestService(folders, model.url);
  return {
    folders,
    model,
    client,
    // Reverse order of the start: the service ends before its model and folders are taken away.
    stop: async () => {
      await stop();
      await model.stop();
      folders.remove();
    },
  };
}
