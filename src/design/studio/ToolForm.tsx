/*
 * Draws the form of the chosen tool from what the catalog and the studio say about it, and hands
 * each entry straight to the studio object. The tool decides which parts appear: input images, a
 * mask, a prompt, parameters, shapes, a model or a count. The entries aren't kept here, only
 * whether the image picker is open. Button and keyboard both go through the form's submit handler,
 * which starts the run.
 */
import { useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { TextArea } from "../../app/controls/TextField.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import type { StudioCatalog, StudioTool } from "../../lib/design/records.ts";
import { formatUsd } from "../../lib/format/money.ts";
import { AssetMedia } from "../library/AssetMedia.tsx";
import { ImagePicker } from "../library/ImagePicker.tsx";
import { ImageCost } from "./ImageCost.tsx";
import { MaskPainter } from "./MaskPainter.tsx";
import { ToolParamsFields } from "./ToolParamsFields.tsx";
import { ASPECT_LABELS, IMAGE_COUNTS, maskStyleOf, TOOL_PROMPT_HINTS } from "./tools.ts";
import type { Studio } from "./useStudio.ts";
import "./toolForm.css";

/** What the chosen tool is told. */
export function ToolForm({ catalog, studio }: { catalog: StudioCatalog; studio: Studio }) {
  // The estimate shows from 0.0005 on, with finer formatting for small sums: 0.0004 is left out,
  // 0.004 is formatted with 3 and 0.25 with 2.
  const { tool, inputs, options, text, estimate, pending } = studio;
  // Everything below reads the tool and its options, so without either there is only this hint.
  if (!tool || !options) return <p className="suite-hint studio-form">Choose a tool.</p>;
  // The mask is painted on the first input, so the painter has to wait for one. It is keyed by
  // `studio.sheet`: when that changes, React mounts a new painter with an empty canvas.
  const [firstInput] = inputs;
  // Many parts depend on the tool's id. A hint alone is enough to show the prompt field, even if
  // the tool doesn't need text; a tool that needs text but has no hint gets a general placeholder.
  const hint = TOOL_PROMPT_HINTS[tool.id];
  return (
    <form
      className="studio-form"
      onSubmit={(event) => {
        // Otherwise the browser would send the form itself and load the page anew.
        event.preventDefault();
        // The disabled button doesn't hold back the keyboard shortcut, which submits without it,
        // so completeness is checked here too.
        if (studio.isComplete) void studio.run();
      }}
    >
      <header>
        <h3>{tool.label}</h3>
        <p>{tool.summary}</p>
      </header>
      {tool.images[1] > 0 && <InputImages tool={tool} studio={studio} />}
      {tool.mask && firstInput && (
        <MaskPainter
          key={studio.sheet}
          asset={firstInput}
          style={maskStyleOf(tool.id)}
          onChange={studio.setMask}
        />
      )}
      {(tool.needs_text || hint) && (
        <TextArea
          aria-label="Prompt"
          rows={3}
          maxLength={3000}
          placeholder={hint ?? "Describe what you want"}
          value={text}
          onChange={({ target }) => studio.setText(target.value)}
          onKeyDown={(event) => {
            // Enter alone stays a line break; only with Ctrl or Cmd does it submit.
            if (event.key !== "Enter" || !(event.metaKey || event.ctrlKey)) return;
            event.preventDefault();
            // Unlike `submit()`, this fires the submit event, so the handler above runs just as it
            // does for the button.
            event.currentTarget.form?.requestSubmit();
          }}
        />
      )}
      <ToolParamsFields
        tool={tool.id}
        params={studio.params}
        onChange={studio.setParams}
        voices={catalog.voices}
        stylePresets={catalog.style_presets}
        maxSeconds={studio.model?.max_seconds}
      />
      {options.aspects.length > 0 && (
        <fieldset className="studio-shapes">
          <legend>Shape</legend>
          {options.aspects.map((aspect) => (
            <button
              key={aspect}
              type="button"
              aria-pressed={aspect === studio.aspect}
              onClick={() => studio.setAspect(aspect)}
            >
              <i style={{ aspectRatio: aspect.replace(":", " / ") }} />
              {ASPECT_LABELS[aspect] ?? aspect}
            </button>
          ))}
        </fieldset>
      )}
      <div className="studio-options">
        {options.choosesModel && (
          <ChoiceField
            label="Model"
            choices={[
              ...(options.hasAuto ? [["", "Auto (best available)"] as const] : []),
              ...options.models.map(({ id, label }) => [id, label] as const),
            ]}
            value={studio.modelId || (options.hasAuto ? "" : (options.models[0]?.id ?? ""))}
            onChange={studio.setModelId}
          />
        )}
        {tool.id === "generate" && (
          <ChoiceField
            label="How many"
            choices={IMAGE_COUNTS}
            value={String(studio.count)}
            onChange={(count) => studio.setCount(Number(count))}
          />
        )}
      </div>
      {tool.id === "generate" && <ImageCost models={catalog.image_models} />}
      <footer>
        {estimate >= 0.0005 && (
          <span className="suite-hint">≈ {formatUsd(estimate, estimate < 0.01 ? 3 : 2)}</span>
        )}
        <Button type="submit" variant="primary" icon="sparkles" disabled={!studio.isComplete}>
          {pending > 0 ? `Working… (${pending})` : tool.id === "video" ? "Animate" : "Run"}
        </Button>
      </footer>
      <SuiteError text={studio.error} />
    </form>
  );
}

/**
 * Lists the chosen input images, each with a button to remove it, and offers to add more until the
 * tool's maximum is reached.
 */
function InputImages({ tool, studio }: { tool: StudioTool; studio: Studio }) {
  // Kept apart from the condition of the add button: if the inputs fill up while the picker is
  // open, it stays open with a limit of at least one.
  const [isPicking, setIsPicking] = useState(false);
  const { inputs } = studio;
  // With [2, 4] and no inputs, two are still needed and the button says "Add images". After the
  // first it says "Add image", and the picker takes up to three more.
  const [least, most] = tool.images;
  return (
    <div className="studio-inputs">
      {inputs.map((asset) => (
        <div key={asset.id}>
          <AssetMedia asset={asset} />
          <IconButton icon="x" size={12} label="Remove image" onClick={() => studio.removeInput(asset.id)} />
        </div>
      ))}
      {inputs.length < most && (
        <Button icon="plus" onClick={() => setIsPicking(true)}>
          {least - inputs.length >= 2 ? "Add images" : "Add image"}
        </Button>
      )}
      {isPicking && (
        <ImagePicker
          max={Math.max(1, most - inputs.length)}
          onPick={(assets) => {
            // The picks are added to the inputs that are there already, not put in their place.
            studio.addInputs(assets);
            setIsPicking(false);
          }}
          onClose={() => setIsPicking(false)}
        />
      )}
    </div>
  );
}
