/** Work on another computer over SSH: its folder is the window's workspace, and the service there does the work. */
export * from "./connection.ts";
export * from "./hosts.ts";
export * from "./openRequests.ts";
export { reachableUrl } from "./pages.ts";
export type { RemoteSshProgress } from "./provision.ts";
