/** Source control: the panel of local repositories, and how repositories on GitHub get here. */
export { SourceControlPanel } from "./panel/SourceControlPanel.tsx";
