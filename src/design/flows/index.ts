export { FlowsTab } from "./FlowsTab.tsx";
