export { AutomationsPage } from "./AutomationsPage.tsx";
