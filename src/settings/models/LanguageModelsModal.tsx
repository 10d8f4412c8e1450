/*
 * Shows the grouped models in a searchable table, with a form for adding one. The groups come from
 * the model services, the search text narrows them on each render, and each remaining model is
 * handed to a row that makes its own changes. Only the search text and whether the form is open
 * are kept here.
 */
import { Fragment, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useStored } from "../../app/useStored.ts";
import {
  addCustomModel,
  type ModelGroup,
  modelGroupsWithCustom,
  onModelsChange,
} from "../../services/models/index.ts";
import { CustomModelForm } from "./CustomModelForm.tsx";
import { LanguageModelRow } from "./LanguageModelRow.tsx";
import "./languageModels.css";

/**
 * Matches the search as one phrase, not word by word, against label, id and group name, ignoring
 * case. " GPT " becomes "gpt". A match on the group name keeps all of that group's models. The
 * line breaks between the parts stop a phrase from matching across the end of one and the start of
 * the next.
 */
function groupsFor(groups: readonly ModelGroup[], search: string): readonly ModelGroup[] {
  const words = search.trim().toLowerCase();
  // A blank search skips the filter below, so groups without models stay in the list here, while a
  // real search drops them.
  if (!words) return groups;
  return groups
    .map(({ group, models }) => ({
      group,
      models: models.filter(({ id, label }) => `${label}\n${id}\n${group}`.toLowerCase().includes(words)),
    }))
    .filter(({ models }) => models.length > 0);
}

/** Every model there is: what it can do and costs, whether pickers show it, and the user's own ones. */
export function LanguageModelsModal({ onClose }: { onClose(): void }) {
  const groups = useStored(onModelsChange, modelGroupsWithCustom);
  const [search, setSearch] = useState("");
  const [isAdding, setAdding] = useState(false);
  // Derived on each render instead of stored, so it can't lag behind the groups or the search.
  // Adding a model doesn't clear the search, so a new one that doesn't match it stays out of the
  // table.
  const found = groupsFor(groups, search);
  return (
    <Modal title="Language Models" width={880} className="lm" onClose={onClose}>
      <div className="lm-tools">
        <TextField
          data-autofocus
          icon="search"
          aria-label="Search models"
          placeholder="Search models…"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
        <Button icon="plus" onClick={() => setAdding(true)}>
          Add Model
        </Button>
      </div>
      {isAdding && (
        <CustomModelForm
          onCancel={() => setAdding(false)}
          onAdd={(model) => {
            // The form closes after the add, so if adding throws, it stays mounted with what was
            // typed.
            addCustomModel(model);
            setAdding(false);
          }}
        />
      )}
      {found.length === 0 ? (
        <p className="lm-none" role="status">
          No models match “{search}”.
        </p>
      ) : (
        <table className="lm-table">
          <thead>
            <tr>
              <th scope="col">Model</th>
              <th scope="col">Context</th>
              <th scope="col">Capabilities</th>
              <th scope="col">Cost · credits / 1M (in · out · cache)</th>
              <th>
                <span className="lm-hidden">Shown</span>
              </th>
            </tr>
          </thead>
          <tbody>
            {found.map(({ group, models }) => (
              <Fragment key={group}>
                <tr className="lm-group">
                  <th scope="rowgroup" colSpan={5}>
                    {group}
                  </th>
                </tr>
                {models.map((model) => (
                  <LanguageModelRow key={model.id} model={model} />
                ))}
              </Fragment>
            ))}
          </tbody>
        </table>
      )}
    </Modal>
  );
}
