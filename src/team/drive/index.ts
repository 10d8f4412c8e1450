export { DriveBrowser } from "./DriveBrowser.tsx";
