/** Whether the assistant answers with a model on this computer, and with which. */
import { createLocalStore } from "../localStore.ts";

export interface DeviceModelSettings {
  enabled: boolean;
  /** Address of the chosen server; empty until one is chosen. */
  base: string;
  model: string;
}

const settings = createLocalStore<DeviceModelSettings>({
  key: "tarnwick.varo.device",
  read(stored) {
    const { enabled, base, model } = (stored ?? {}) as Partial<Record<keyof DeviceModelSettings, unknown>>;
    return { enabled: Boolean(enabled), base: String(base ?? ""), model: String(model ?? "") };
  },
});

export const loadDeviceModelSettings = settings.get;
export const saveDeviceModelSettings = (next: DeviceModelSettings): void => settings.set(next);
export const onDeviceModelSettingsChange = settings.subscribe;
