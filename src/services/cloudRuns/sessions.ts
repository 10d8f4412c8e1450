/** Client of the runs that agents make in the cloud. */
import type {
  CloudCanvas,
  CloudLaunchRequest,
  CloudRunChanges,
  CloudRunRecord,
  CloudRunStep,
} from "../../lib/cloudRuns/records.ts";
import { createListeners } from "../../lib/listeners.ts";
import { wait } from "../../lib/wait.ts";
import { controlPlaneToken } from "../account.ts";
import {
  CloudError,
  type CloudRequest,
  cloudCall,
  cloudRequest,
  controlPlaneBase,
  controlPlaneHeaders,
  moduleErrorText,
  sendCloudRequest,
} from "../controlPlane/client.ts";
import { sseEvents } from "../controlPlane/sseDeltas.ts";
import { resolveModel } from "../models/requests.ts";
import { getCloudRecordPref, getCloudSubscribePref } from "./preferences.ts";
import { checkSpendLimitGate, SpendLimitRequired } from "./spendLimit.ts";

export interface CloudLaunchOptions {
  prompt: string;
  /** The repository as `getOriginRepoId` names it, or as the user typed it. */
  repoUrl: string;
  branch?: string | undefined;
  environmentId?: string | null | undefined;
  /** Of the model catalog. */
  modelId?: string | undefined;
  /** Default: the stored preferences. */
  record?: boolean;
  subscribe?: boolean;
}

/** Signed in to the cloud; without that, views offer the sign-in in place of cloud runs. */
export const hasCloudToken = (): boolean => controlPlaneToken() !== null;

const changes = createListeners();
/** Called when a run was started, changed or removed here. */
export const onCloudRunsChange = (listener: () => void): (() => void) => changes.add(listener);

/** A request that changes a run. */
async function changeRun(path: string, request: CloudRequest): Promise<void> {
  await sendCloudRequest(path, { method: "POST", ...request });
  changes.notify();
}

const SESSIONS = "/v1/agent/sessions";
const pathOf = (id: string, call = "") => `${SESSIONS}/${encodeURIComponent(id)}${call}`;
const failedText = (operation: string): CloudRequest => ({
  errorText: (status) => `${operation} failed: ${status}`,
});

/** Answers the new run's id. `send` makes the request itself, once it is known that it may be made. */
export async function launchCloudSession(
  options: CloudLaunchOptions,
  send = <Result>(work: () => Result): Result => work(),
): Promise<string> {
  if (!(await checkSpendLimitGate())) throw new SpendLimitRequired();
  const { prompt, repoUrl, branch, environmentId, modelId } = options;
  const model = modelId ? resolveModel(modelId) : undefined;
  const body: CloudLaunchRequest = {
    prompt,
    mode: "remote",
    repo_url: repoUrl,
    branch,
    environment_id: environmentId || undefined,
    model_class: model?.modelClass,
    model_override: model?.modelOverride,
    record: options.record ?? getCloudRecordPref(),
    subscribe: options.subscribe ?? getCloudSubscribePref(),
    source: "desktop",
  };
  const { id } = await send(() =>
    cloudRequest<{ id: string }>(SESSIONS, {
      method: "POST",
      body,
      errorText: (status, text, detail) =>
        typeof detail === "string" && detail ? detail : `launch failed: ${status} ${text}`,
    }),
  );
  changes.notify();
  return id;
}

export type RunScope = "mine" | "team";

export const listCloudSessions = (scope: RunScope = "mine", limit = 50): Promise<CloudRunRecord[]> =>
  cloudRequest(`${SESSIONS}?mode=remote&limit=${limit}&scope=${scope}`, failedText("list"));

export const getCloudSession = (id: string): Promise<CloudRunRecord> =>
  cloudRequest(pathOf(id), failedText("get"));

const LOOK_MS = 500;

/** Once what a stopped agent has made is on its branch. */
export async function getSettledCloudSession(id: string): Promise<CloudRunRecord> {
  for (;;) {
    const run = await getCloudSession(id);
    if (!run.ending) return run;
    await wait(LOOK_MS);
  }
}

export const sendCloudFollowUp = (id: string, content: string): Promise<void> =>
  changeRun(pathOf(id, "/messages"), {
    body: { content, source: "desktop" },
    errorText: moduleErrorText({ unknown: (status) => `Could not send the follow-up (${status}).` }),
  });

export const resumeCloudSession = (id: string): Promise<void> =>
  changeRun(pathOf(id, "/resume"), failedText("resume"));

/** The run's id names its machine too. */
export const stopCloudSandbox = (id: string): Promise<void> =>
  changeRun(`/v1/sandboxes/${encodeURIComponent(id)}/stop`, {
    errorText: (status) => `Could not stop this run (${status}).`,
  });

export async function deleteCloudSession(id: string): Promise<void> {
  try {
    await changeRun(pathOf(id), {
      method: "DELETE",
      errorText: (status) => `Could not delete this run (${status}).`,
    });
  } catch (error) {
    // Somebody else was faster.
    if (!(error instanceof CloudError && error.status === 404)) throw error;
  }
}

export const getCloudSessionChanges = (id: string): Promise<CloudRunChanges> =>
  cloudRequest(pathOf(id, "/changes"), failedText("changes"));

export async function listSessionCanvases(id: string): Promise<CloudCanvas[]> {
  try {
    const { canvases } = await cloudRequest<{ canvases: CloudCanvas[] }>(pathOf(id, "/canvases"));
    return canvases;
  } catch (error) {
    if (error instanceof CloudError) return [];
    throw error;
  }
}

export const setCanvasShared = (id: string, shared: boolean): Promise<CloudCanvas> =>
  cloudCall("share", `/v1/agent/canvases/${encodeURIComponent(id)}/share`, {
    method: "POST",
    body: { shared },
  });

export const canvasViewUrl = ({ view_path }: CloudCanvas): string => controlPlaneBase() + view_path;

/**
 * Hands over a run's steps as they happen, until the answered function is called. It fails silently and
 * doesn't connect again: whoever shows a run asks for its record as well.
 */
export function streamCloudSessionEvents(
  id: string,
  onStep: (step: CloudRunStep) => void,
  onDone?: () => void,
): () => void {
  const aborting = new AbortController();
  readSteps(id, aborting.signal, onStep, onDone).catch(() => {});
  return () => aborting.abort();
}

async function readSteps(
  id: string,
  signal: AbortSignal,
  onStep: (step: CloudRunStep) => void,
  onDone?: () => void,
): Promise<void> {
  const reply = await fetch(controlPlaneBase() + pathOf(id, "/events"), {
    headers: controlPlaneHeaders(null),
    signal,
  });
  if (!reply.ok || !reply.body) return onDone?.();
  for await (const event of sseEvents(reply, signal, { namedBlocks: true })) {
    if (signal.aborted) return;
    if (event.done === true) return onDone?.();
    if (event.step) onStep(event.step as CloudRunStep);
  }
}
