export { CloudServicesView } from "./CloudServicesView.tsx";
