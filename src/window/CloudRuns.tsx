import { useEffect } from "react";
import type { AgentSession } from "../agents/index.ts";
import { useStored } from "../app/useStored.ts";
import { cloudRunIdOf, toCloudSessionId } from "../home/cloudRuns/cloudRunSession.ts";
import { useCloudRunNotices, useCloudRuns } from "../home/cloudRuns/useCloudRuns.ts";
import { markSessionRead, sessionActivityTime } from "../home/sessions/activity.ts";
import { createState } from "../lib/createState.ts";
import { requestOpenAgent } from "../services/buses.ts";
import { whenOpened } from "./whenOpened.tsx";

const CloudLaunchModal = whenOpened(async () => (await import("../cloud/runs/index.ts")).CloudLaunchModal);
const CloudRunView = whenOpened(async () => (await import("../cloud/runs/index.ts")).CloudRunView);

const launch = createState<{ task: string | null }>({ task: null });

/** Asks what a new cloud run is to do; the task is there to begin with. */
export const showCloudLaunch = (task = ""): void => launch.set({ task });
/** Offers to do in the cloud what a session here is about. */
export const moveToCloud = ({ displayGoal, goal }: AgentSession): void =>
  showCloudLaunch(displayGoal || goal);
const close = () => launch.set({ task: null });
const openRun = (runId: string) => requestOpenAgent(toCloudSessionId(runId));

/** What the window does about cloud runs whatever it shows. */
export function CloudRuns() {
  const { task } = useStored(launch.subscribe, launch.get);
  useCloudRunNotices();
  return task !== null && <CloudLaunchModal task={task} onClose={close} onLaunched={openRun} />;
}

/** The run of an entry of the session list. */
export function CloudRun({ sessionId }: { sessionId: string }) {
  const entry = useCloudRuns().agents.find(({ id }) => id === sessionId);
  const news = entry && sessionActivityTime(entry);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what happens while it is shown is read as well
  useEffect(() => markSessionRead(sessionId), [sessionId, news]);
  return <CloudRunView key={sessionId} runId={cloudRunIdOf(sessionId)} />;
}
