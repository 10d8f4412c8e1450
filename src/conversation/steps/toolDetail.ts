/** How much of each step is open by itself, as the user has set it. */
import { useStored } from "../../app/useStored.ts";
import {
  loadSettings,
  onSettingsChange,
  type ToolDetail,
  toolDetailOf,
} from "../../services/settings/appSettings.ts";

const read = () => toolDetailOf(loadSettings().toolCallDensity);
export const useToolDetail = (): ToolDetail => useStored(onSettingsChange, read);
