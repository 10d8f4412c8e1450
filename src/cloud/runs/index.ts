/** Runs of agents in the cloud, on the screen. */
export { CloudLaunchModal } from "./CloudLaunchModal.tsx";
export { CloudRunView } from "./CloudRunView.tsx";
