/*
 * Draws one model as a table row with its specs, badges and buttons. It keeps no state: visibility
 * is read from the model services during render, and the buttons write back to those services.
 * Since the row subscribes to nothing, a change appears when its parent renders it again.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import {
  formatContextSize,
  isModelVisible,
  type ModelEntry,
  modelSpecs,
  removeCustomModel,
  setModelVisible,
} from "../../services/models/index.ts";

export function LanguageModelRow({ model }: { model: ModelEntry }) {
  const { contextSize, capabilities, cost } = modelSpecs(model);
  // Read once per render so that the row's class, icon, tip and pressed state agree. A click sends
  // the opposite, so a model with `isShown` true is set to false.
  const isShown = isModelVisible(model);
  return (
    <tr className={isShown ? "" : "is-hidden"}>
      <td>
        <div className="lm-name">
          {model.label}
          {model.custom && <small className="set-badge">custom</small>}
          {model.recommended && <small className="set-badge">recommended</small>}
        </div>
        <small>{model.id}</small>
      </td>
      <td>{formatContextSize(contextSize)}</td>
      <td>
        <Capability name="Tools" isOn={capabilities.tools} />
        <Capability name="Vision" isOn={capabilities.vision} />
      </td>
      <td>
        {cost.in} · {cost.out} · {cost.cache}
      </td>
      <td className="lm-actions">
        {model.custom && (
          <IconButton
            icon="trash"
            label={`Remove ${model.label}`}
            tip="Remove custom model"
            onClick={() => removeCustomModel(model.id)}
          />
        )}
        <IconButton
          icon={isShown ? "eye" : "eye-off"}
          label={`Show ${model.label} in the model picker`}
          aria-pressed={isShown}
          tip={
            isShown ? "Shown in the model picker — click to remove" : "Hidden from the picker — click to add"
          }
          onClick={() => setModelVisible(model, !isShown)}
        />
      </td>
    </tr>
  );
}

/**
 * A missing capability is told in words as well as by the absent `is-on` class, so it doesn't rest
 * on styling alone: Tools with `isOn` false reads "Tools not supported".
 */
const Capability = ({ name, isOn }: { name: string; isOn: boolean }) => (
  <span className={`lm-capability ${isOn ? "is-on" : ""}`}>
    {name}
    {!isOn && <span className="lm-hidden"> not supported</span>}
  </span>
);
