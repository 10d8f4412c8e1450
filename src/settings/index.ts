export { LanguageModelsModal } from "./models/LanguageModelsModal.tsx";
export { SettingsWindow } from "./SettingsWindow.tsx";
