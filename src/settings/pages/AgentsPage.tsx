/*
 * Builds the settings page for agents out of rows tied to stored settings. Plain switches and
 * choices name their setting and leave reading and writing to the shared row components. The rows
 * that need a list of models, tags or a number are components of their own, which read the value
 * from the settings and pass changes to `updateSettings`.
 */
import { LiveNumberField } from "../../app/controls/NumberField.tsx";
import {
  SettingsChoiceRow,
  SettingsPageHeader,
  SettingsRow,
  SettingsSection,
} from "../../app/controls/SettingsRows.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useStored } from "../../app/useStored.ts";
import { isMac } from "../../lib/keyNames.ts";
import { onModelsChange, visibleModelGroups } from "../../services/models/index.ts";
import { updateSettings } from "../../services/settings/appSettings.ts";
import { isVoiceInputSupported } from "../../services/voiceDictation.ts";
import { TagInput } from "../controls/TagInput.tsx";
import { ChoiceSetting, SwitchSetting, useSettings } from "../settingRows.tsx";
import { RunModeSection } from "./RunModeSection.tsx";

/**
 * Worked out once at module load and used in both the label and the description of the submit
 * switch, so the two name the same keys.
 */
const SEND_KEYS = isMac() ? "⌘+Enter" : "Ctrl+Enter";

export function AgentsPage() {
  // Needed here only to disable the auto-accept switch while web search is off. Nothing on this
  // page resets the auto-accept setting when that happens.
  const { webSearchTool } = useSettings();
  // The voice section is left out altogether where voice input isn't supported, so its hook
  // doesn't run there either. The budget section follows in both cases.
  return (
    <>
      <SettingsPageHeader title="Agents" />
      <SettingsSection title="Chat">
        <SwitchSetting
          name="submitWithCmdEnter"
          label={`Submit with ${SEND_KEYS}`}
          description={`Require ${SEND_KEYS} to send (Enter inserts a newline).`}
        />
        <ChoiceSetting
          name="queueMessages"
          label="Queue Messages"
          description="What happens when you send while an agent is running."
          options={[
            { value: "after-current", label: "Send after current message" },
            { value: "immediately", label: "Send immediately" },
            { value: "off", label: "Don't queue" },
          ]}
        />
        <SwitchSetting
          name="agentAutocomplete"
          label="Agent Autocomplete"
          description="Suggest @-mentions and commands while composing."
        />
        <SwitchSetting name="agentTips" label="Tips" description="Show tips below the composer." />
      </SettingsSection>
      <SettingsSection title="Subagents">
        <ExploreModelRow />
      </SettingsSection>
      <SettingsSection title="Context">
        <SwitchSetting
          name="webSearchTool"
          label="Web Search Tool"
          description="Let agents search the web for current information."
        />
        <SwitchSetting
          name="autoAcceptWebSearch"
          label="Auto-Accept Web Search"
          description="Run web searches without asking for approval."
          disabled={!webSearchTool}
        />
        <SwitchSetting
          name="webFetchTool"
          label="Web Fetch Tool"
          description="Let agents fetch and read specific URLs."
        />
        <SwitchSetting
          name="hierarchicalIgnore"
          label="Hierarchical Ignore Files"
          description="Apply .tarnwickignore files from every parent directory. What they name is left out when agents search."
        />
        <SwitchSetting
          name="ignoreSymlinks"
          label={
            <>
              Ignore Symlinks in Ignore Search <Icon name="triangle-alert" size={13} />
            </>
          }
          description="Skip ignore files that are symbolic links."
        />
      </SettingsSection>
      <RunModeSection />
      <SettingsSection title="Inline Editing & Terminal">
        <SwitchSetting
          name="autoParseLinks"
          label="Auto-Parse Links"
          description="Detect and linkify URLs in the output of commands."
        />
        <SwitchSetting
          name="themedDiffBackgrounds"
          label="Themed Diff Backgrounds"
          description="Tint added/removed lines in diffs."
        />
      </SettingsSection>
      {isVoiceInputSupported() && <VoiceSection />}
      <BudgetSection />
    </>
  );
}

/**
 * Lets the user pick the subagent's model from those the pickers show. The setting holds the
 * model's id, or "auto"; labels are for display only, so renaming a model doesn't change the
 * choice.
 */
function ExploreModelRow() {
  const { exploreSubagentModel } = useSettings();
  // Groups are flattened because this row offers one plain list. An entry with the id "auto" is
  // dropped since the options below start with their own Auto; without the filter there would be
  // two options with the same value. Groups holding "auto", "a" and "b" thus give Auto, a, b.
  const models = useStored(onModelsChange, visibleModelGroups)
    .flatMap((group) => group.models)
    .filter(({ id }) => id !== "auto");
  return (
    <SettingsChoiceRow
      label="Explore subagent model"
      description="Model used by the read-only Explore subagent. Auto uses the conversation's own."
      value={exploreSubagentModel}
      options={[{ value: "auto", label: "Auto" }, ...models.map(({ id, label }) => ({ value: id, label }))]}
      onChange={(id) => updateSettings({ exploreSubagentModel: id })}
    />
  );
}

function VoiceSection() {
  // The tag input gets the stored list and hands back a whole new one, which replaces it; no draft
  // is kept here.
  const { voiceSubmitKeywords } = useSettings();
  return (
    <SettingsSection title="Voice Mode">
      <SettingsRow stacked label="Submit Keywords" description="Spoken phrases that send a message.">
        <TagInput
          label="Submit Keywords"
          tags={voiceSubmitKeywords}
          placeholder="Type a keyword and press Enter"
          onChange={(tags) => updateSettings({ voiceSubmitKeywords: tags })}
        />
      </SettingsRow>
    </SettingsSection>
  );
}

function BudgetSection() {
  // The switch decides whether the amount can be edited, but turning it off leaves the amount
  // stored and still shown, so turning it on again brings back the same threshold. The field's
  // minimum is 0, and the step "any" admits fractions such as 2.5, which whole steps would mark as
  // invalid.
  const { agentSpendWarningEnabled, agentSpendWarningUsd } = useSettings();
  return (
    <SettingsSection title="Budget Warnings">
      <SwitchSetting
        name="agentSpendWarningEnabled"
        label="Enable Spend Warning"
        description="Show “Continue working?” after spending a set amount per prompt."
      />
      <SettingsRow label="Warning Threshold (USD)" description="Cost per prompt before the warning appears.">
        <LiveNumberField
          className="set-amount"
          aria-label="Warning Threshold in dollars"
          min={0}
          step="any"
          value={agentSpendWarningUsd}
          disabled={!agentSpendWarningEnabled}
          onChange={(amount) => updateSettings({ agentSpendWarningUsd: amount })}
        />
      </SettingsRow>
    </SettingsSection>
  );
}
