/*
 * Lets the user switch VARO to a model on this computer and choose which one. It looks for local
 * servers once when it appears, turns their models into a single list and saves each choice at
 * once into the device settings. Those settings come in through `device`; the component itself
 * holds only the servers it found.
 */
import { useEffect, useState } from "react";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import {
  type DeviceModelSettings,
  detectLocalModels,
  type LocalModelServer,
  localModelId,
  parseLocalModelId,
  saveDeviceModelSettings,
} from "../../../services/localModels/index.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";

const OLLAMA_URL = "https://ollama.com";

interface LocalModelPickerProps {
  device: DeviceModelSettings;
  /** The workspace leaves no choice. */
  required: boolean;
}

/** Whether VARO answers with a model on this computer, and with which. */
export function LocalModelPicker({ device, required }: LocalModelPickerProps) {
  // Null means the search is still running, an empty list that it found nothing; the two show
  // different hints.
  const [servers, setServers] = useState<LocalModelServer[] | null>(null);
  useEffect(() => void detectLocalModels().then(setServers), []);
  // A workspace that requires local answers overrides the user's own setting without changing it.
  const isOn = device.enabled || required;
  const choices = (servers ?? []).flatMap(({ base, label, models }) =>
    models.map((model) => ({ value: localModelId(base, model), label: `${model} (${label})` })),
  );
  // Built in the same way as the choices' values, so server and model must both match.
  const chosen = localModelId(device.base, device.model);
  // Undefined when the saved model is there, and also while there are no choices, so a running
  // search never replaces the saved model. If the saved model is gone and A and B are found, this
  // is A.
  const first = choices.some(({ value }) => value === chosen) ? undefined : choices[0]?.value;

  // Spreads the settings first, so `enabled` survives a change of model.
  const choose = (id: string) => saveDeviceModelSettings({ ...device, ...parseLocalModelId(id) });
  // A model that was removed gives way to one that is there.
  // biome-ignore lint/correctness/useExhaustiveDependencies: follows what is there and whether it is used
  useEffect(() => {
    if (isOn && first) choose(first);
  }, [isOn, first]);

  return (
    <div className="varo-device">
      <CheckField
        checked={isOn}
        disabled={required}
        onChange={(enabled) => saveDeviceModelSettings({ ...device, enabled })}
      >
        On this device{required && " (required by your workspace)"}
      </CheckField>
      {isOn && !servers && <span className="suite-hint">Looking for a local model…</span>}
      {isOn && servers && choices.length === 0 && (
        <span className="suite-hint">
          No local model found. Install{" "}
          <button type="button" className="varo-link" onClick={() => void openExternalUrl(OLLAMA_URL)}>
            Ollama
          </button>{" "}
          and run <code>ollama pull llama3.1</code>, or start LM Studio's server.
        </span>
      )}
      {isOn && choices.length > 0 && (
        <>
          <Dropdown
            label="Local model"
            placeholder="Choose a model"
            value={chosen}
            groups={[{ options: choices }]}
            onChange={choose}
          />
          <span className="suite-hint">
            Answers from files in the open workspace. Nothing is sent to Tarnwick.
          </span>
        </>
      )}
    </div>
  );
}
