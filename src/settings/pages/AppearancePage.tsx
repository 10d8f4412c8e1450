/*
 * Builds the appearance page from sections that each read the settings they show. Values go from
 * the stored settings into sliders, steppers and fields, and each change is written straight back,
 * with no draft or save button. Most of them live in the app settings; the code font lives in the
 * editor settings, which have their own subscription and update function.
 */
import { SettingsPageHeader, SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useStored } from "../../app/useStored.ts";
import { isMac } from "../../lib/keyNames.ts";
import { type ToolDetail, toolDetailOf, updateSettings } from "../../services/settings/appSettings.ts";
import {
  DEFAULT_EDITOR_SETTINGS,
  loadEditorSettings,
  onEditorSettingsChange,
  updateEditorSettings,
} from "../../services/settings/editorSettings.ts";
import { Slider } from "../controls/Slider.tsx";
import { Stepper } from "../controls/Stepper.tsx";
import { ChoiceSetting, SwitchSetting, useSettings } from "../settingRows.tsx";
import { ThemeSection } from "./ThemeSection.tsx";

/**
 * Keyed by every `ToolDetail`, so adding a level fails the type check until it has a sentence
 * here.
 */
const DETAIL_TEXTS: Record<ToolDetail, string> = {
  folded: "The steps of a finished turn fold into one line.",
  steps: "Each step of a finished turn has its own line.",
  all: "Each step is shown with its changes or its output.",
};

/**
 * Hue 0 and hue 360 are the same red, so the usual shorter way between them has no length and
 * would give a single colour. "longer hue" sends the gradient once round the whole wheel.
 */
const HUES = `linear-gradient(to right in hsl longer hue, hsl(0 84% 57%), hsl(360 84% 57%))`;

export function AppearancePage() {
  // The page itself reads no settings. A moved slider therefore renders its own section again, not
  // the whole page.
  return (
    <>
      <SettingsPageHeader title="Appearance" />
      <ThemeSection />
      <ChatSection />
      <ColorSection />
      <TypographySection />
      <SettingsSection title="Motion">
        <ChoiceSetting
          name="reduceMotion"
          label="Reduce Motion"
          description="Minimise motion effects and transitions."
          options={[
            { value: "system", label: "System" },
            { value: "on", label: "On" },
            { value: "off", label: "Off" },
          ]}
        />
      </SettingsSection>
      <SettingsSection title="Privacy">
        <SwitchSetting
          name="hideEmail"
          label="Hide Email Address"
          description="Mask your email in the account footer and menus."
        />
      </SettingsSection>
    </>
  );
}

function ColorSection() {
  // Both sliders show the stored numbers directly. The hue's maximum of 360 matches the last hue
  // in `HUES`, so the two must change together. The intensity's end label repeats the current
  // value, so 40 reads "40%".
  const { accentHue, accentIntensity } = useSettings();
  return (
    <SettingsSection title="Colors">
      <SettingsRow stacked label="Hue" description="Accent color hue.">
        <Slider
          label="Hue"
          value={accentHue}
          max={360}
          colors={HUES}
          onChange={(hue) => updateSettings({ accentHue: hue })}
        />
      </SettingsRow>
      <SettingsRow stacked label="Intensity" description="Accent saturation.">
        <Slider
          label="Intensity"
          value={accentIntensity}
          max={100}
          to={`${accentIntensity}%`}
          onChange={(intensity) => updateSettings({ accentIntensity: intensity })}
        />
      </SettingsRow>
      <SwitchSetting
        name="reduceTransparency"
        label="Reduce Transparency"
        description="Disable blurred/translucent surfaces."
      />
    </SettingsSection>
  );
}

function TypographySection() {
  // The interface font comes from the app settings and the code font from the editor settings.
  // Each control must write to the store it reads from, or its value would not follow the change.
  const { uiFontSize, uiFontFamily } = useSettings();
  const editor = useStored(onEditorSettingsChange, loadEditorSettings);
  // The default code font is shown as an empty field, so the "System monospace" placeholder
  // appears instead of the default's raw font list. The comparison is exact: any other text is
  // shown as it is stored. The steppers limit the interface size to 10 to 20 and the code size to
  // 8 to 28. Font smoothing is offered on macOS only.
  return (
    <SettingsSection title="Typography">
      <SettingsRow label="UI Font Size">
        <Stepper
          label="UI Font Size"
          value={uiFontSize}
          min={10}
          max={20}
          onChange={(size) => updateSettings({ uiFontSize: size })}
        />
      </SettingsRow>
      <SettingsRow label="Code Font Size">
        <Stepper
          label="Code Font Size"
          value={editor.fontSize}
          min={8}
          max={28}
          onChange={(fontSize) => updateEditorSettings({ fontSize })}
        />
      </SettingsRow>
      <SettingsRow label="UI Font Family">
        <TextField
          className="set-medium"
          aria-label="UI Font Family"
          placeholder="System font"
          value={uiFontFamily}
          onChange={(event) => updateSettings({ uiFontFamily: event.target.value })}
        />
      </SettingsRow>
      <SettingsRow label="Code Font Family">
        <TextField
          className="set-medium is-code"
          aria-label="Code Font Family"
          placeholder="System monospace"
          value={editor.fontFamily === DEFAULT_EDITOR_SETTINGS.fontFamily ? "" : editor.fontFamily}
          onChange={(event) => updateEditorSettings({ fontFamily: event.target.value })}
        />
      </SettingsRow>
      {isMac() && (
        <SwitchSetting
          name="fontSmoothing"
          label="Font Smoothing"
          description="Antialias UI text (macOS subpixel smoothing)."
        />
      )}
    </SettingsSection>
  );
}

function ChatSection() {
  // The setting is a number up to 100, not a level. `toolDetailOf` turns it into one of the three
  // levels and `DETAIL_TEXTS` into a sentence, so the description changes as the slider crosses
  // from one level to the next. The limits between levels belong in that function and aren't
  // repeated here.
  const { toolCallDensity } = useSettings();
  return (
    <SettingsSection title="Chat">
      <SettingsRow
        stacked
        label="Tool Call Density"
        keywords="detail steps"
        description={`How much detail to show for each tool call in chat. ${DETAIL_TEXTS[toolDetailOf(toolCallDensity)]}`}
      >
        <Slider
          label="Tool Call Density"
          value={toolCallDensity}
          max={100}
          from="Compact"
          to="Detailed"
          onChange={(density) => updateSettings({ toolCallDensity: density })}
        />
      </SettingsRow>
    </SettingsSection>
  );
}
