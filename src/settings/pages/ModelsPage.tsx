/*
 * Puts together the model settings: the two servers, the default model, the models shown in
 * pickers, and the API keys. The sections share no state through the page, which only passes on
 * the callback for managing models. The default model and the list follow the models service, so a
 * catalog taken in by the server form or by Refresh can show up here when the service announces
 * it.
 */
import { useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { ModelPicker } from "../../app/controls/ModelPicker.tsx";
import { SettingsFilter } from "../../app/controls/SettingsFilter.tsx";
import {
  SettingsChoiceRow,
  SettingsPageHeader,
  SettingsRow,
  SettingsSection,
  SettingsToggleRow,
} from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useAction } from "../../app/useAction.ts";
import { useStored } from "../../app/useStored.ts";
import { fetchModels } from "../../services/controlPlane/models.ts";
import {
  type AutoMode,
  getAutoMode,
  getSelectedModelId,
  ingestRemoteModelCatalog,
  isModelVisible,
  modelGroupsWithCustom,
  onModelsChange,
  onSelectedModelChanged,
  setAutoMode,
  setModelVisible,
  setSelectedModel,
} from "../../services/models/index.ts";
import type { SettingsPageProps } from "../settingsPages.ts";
import { ApiKeysSection } from "./ApiKeysSection.tsx";
import { MediaServerSection } from "./MediaServerSection.tsx";
import { ModelServerSection } from "./ModelServerSection.tsx";
import "./modelsPage.css";

export function ModelsPage({ onManageModels }: SettingsPageProps) {
  return (
    <>
      <SettingsPageHeader title="Models" />
      <ModelServerSection />
      <MediaServerSection />
      <DefaultModelSection />
      <ModelListSection onManageModels={onManageModels} />
      <ApiKeysSection />
    </>
  );
}

function DefaultModelSection() {
  const modelId = useStored(onSelectedModelChanged, getSelectedModelId);
  // Unlike the selected model, the mode isn't followed through a subscription. This is a copy read
  // at mount, so a change has to be written both to the service and here.
  const [autoMode, setShownMode] = useState(getAutoMode);
  return (
    <SettingsSection title="Default Model">
      <SettingsRow label="Default model" description="Used for new conversations.">
        <ModelPicker className="is-framed" align="right" value={modelId} onChange={setSelectedModel} />
      </SettingsRow>
      <SettingsChoiceRow<AutoMode | "">
        label="Auto optimises for"
        description="When Auto is picked: Intelligence always uses a frontier model; Balance uses one for hard requests; Cost uses fast models where they're enough and bills from the Auto pool."
        value={autoMode ?? ""}
        options={[
          { value: "", label: "Workspace default" },
          { value: "intelligence", label: "Intelligence" },
          { value: "balance", label: "Balance" },
          { value: "cost", label: "Cost" },
        ]}
        onChange={(mode) => {
          // The choice row uses an empty value for "Workspace default", while the service takes
          // null. `mode || null` turns one into the other, and `autoMode ?? ""` turns it back for
          // display.
          setAutoMode(mode || null);
          setShownMode(mode || null);
        }}
      />
    </SettingsSection>
  );
}

/**
 * Flattens the groups into one list in which each model carries its group's name: groups of 2 and
 * 3 models give 5 rows. Visibility is read in the same pass, so a switch shows the state at the
 * latest reading.
 */
const readModels = () =>
  modelGroupsWithCustom().flatMap(({ group, models }) =>
    models.map((model) => ({ model, group, isShown: isModelVisible(model) })),
  );

function ModelListSection({ onManageModels }: Pick<SettingsPageProps, "onManageModels">) {
  const models = useStored(onModelsChange, readModels);
  // Kept as typed, but trimmed for the filter. A search of only spaces becomes undefined, so it
  // counts as no query.
  const [search, setSearch] = useState("");
  // While a refresh runs, `busy` disables its button, so a second one can't be started from here.
  const { busy, run } = useAction();
  const refresh = async () => {
    // An empty answer is treated as a failed read: the error is shown and nothing is taken in, so
    // the list stays as it was.
    const catalog = await fetchModels();
    if (catalog) ingestRemoteModelCatalog(catalog);
    else showError("The list of models couldn't be read. Are you online?");
  };
  return (
    <SettingsSection title="Shown In Pickers">
      <div className="models-tools">
        <TextField
          icon="search"
          aria-label="Search models"
          placeholder="Add or search model"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
        <IconButton icon="refresh" label="Refresh" disabled={busy} onClick={() => void run(refresh)} />
        <Button onClick={onManageModels}>View All Models</Button>
      </div>
      <SettingsFilter query={search.trim() || undefined}>
        {models.map(({ model, group, isShown }) => (
          <SettingsToggleRow
            key={model.id}
            label={model.label}
            description={group}
            checked={isShown}
            onChange={(on) => setModelVisible(model, on)}
          />
        ))}
      </SettingsFilter>
    </SettingsSection>
  );
}
