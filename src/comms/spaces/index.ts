export { SpacesPage } from "./SpacesPage.tsx";
