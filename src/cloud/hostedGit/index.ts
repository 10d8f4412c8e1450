export { CorePage } from "./CorePage.tsx";
