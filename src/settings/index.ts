export { LanguageModelsModal } from "./models/LanguageModelsModal.tsx";
export { SettingsWindow } from "./SettingsWindow.tsx";
export { SETTINGS_PAGES } from "./settingsPages.ts";
