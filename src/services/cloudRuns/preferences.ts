/** Where new goals run, and what a cloud run does beside its task. */
import { createLocalStore, readStorage, writeStorage } from "../localStore.ts";

export const RUN_LOCATIONS = [
  { id: "local", label: "Local", hint: "Runs here, on your files, with your tools" },
  { id: "cloud", label: "Cloud", hint: "Runs on our machines and opens a pull request when it's done" },
] as const;
export type RunLocation = (typeof RUN_LOCATIONS)[number]["id"];

const runLocation = createLocalStore<RunLocation>({
  key: "tarnwick.runLocation",
  read: (stored) => (stored === "cloud" ? "cloud" : "local"),
  encode: (location) => location,
  decode: (text) => text,
  // What is being typed there must not change its place unseen: a composer that opens asks anew.
  followOtherWindows: false,
});
export const getRunLocation = runLocation.get;
export const refreshRunLocation = runLocation.refresh;
export const setRunLocation = (location: RunLocation): void => runLocation.set(location);
export const subscribeRunLocation = runLocation.subscribe;

const RECORD = "tarnwick.cloud.record";
const SUBSCRIBE = "tarnwick.cloud.subscribe";

/** End with screenshots and a short video of the application. */
export const getCloudRecordPref = (): boolean => readStorage(RECORD) === "1";
export const setCloudRecordPref = (on: boolean): void => void writeStorage(RECORD, on ? "1" : "0");

/** Watch the pull request, and fix failing checks and review comments. */
export const getCloudSubscribePref = (): boolean => readStorage(SUBSCRIBE) === "1";
export const setCloudSubscribePref = (on: boolean): void => void writeStorage(SUBSCRIBE, on ? "1" : "0");
