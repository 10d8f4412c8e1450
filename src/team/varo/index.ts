export { VaroPanel } from "./VaroPanel.tsx";
