/** Source control: the panel of the open repositories, and how repositories get here. */
export { CloneRepoModal } from "./github/CloneRepoModal.tsx";
export { OpenRemoteRepoModal } from "./github/OpenRemoteRepoModal.tsx";
export { SourceControlPanel } from "./panel/SourceControlPanel.tsx";
