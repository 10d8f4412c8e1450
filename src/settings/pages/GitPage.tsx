/*
 * Builds the page for how agents' work is committed, put on branches, attributed and shown for
 * checking. Most rows name a setting and leave reading and writing to the shared row components.
 * The automatic commit and the branch prefix are wired by hand, because one needs its value
 * translated and the other has to be checked as it is typed. Nothing here runs git; the page only
 * stores choices.
 */
import {
  SettingsChoiceRow,
  SettingsPageHeader,
  SettingsRow,
  SettingsSection,
} from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { buildSettings } from "../../lib/buildSettings.ts";
import { branchPrefixProblem } from "../../services/git/branchPrefix.ts";
import { type AutoCommit, updateSettings } from "../../services/settings/appSettings.ts";
import { ChoiceSetting, SwitchSetting, useSettings } from "../settingRows.tsx";

/**
 * Shared by the default commit action and the automatic one, so both lists use the same value and
 * wording. `as const` keeps the value as the literal "commit"; as a plain string it wouldn't fit
 * the row's typed options.
 */
const COMMIT = { value: "commit", label: "Commit" } as const;
const COMMIT_PUSH = { value: "commit-push", label: "Commit & Push" } as const;
/**
 * The automatic action offers this one too, but not "commit-push-pr", which is written inline in
 * the default action's list because it appears there alone. An action meant for both lists belongs
 * up here with these.
 */
const BRANCH = { value: "branch-commit-push", label: "Create Branch, Commit & Push" } as const;

export function GitPage() {
  // `autoCommit` is null when nothing should happen, `branchPrefix` is text that may be empty, and
  // `attributionStyle` is read only to choose the trailer's description. The trailer row itself
  // takes its value by name.
  const { autoCommit, branchPrefix, attributionStyle } = useSettings();
  // The automatic commit row can't offer null as an option, so null is shown as "off" and "off" is
  // stored as null again; "commit" passes through unchanged both ways. Both directions must stay
  // in step, or "Do nothing" would be stored as an action. The branch prefix is stored at each
  // keystroke and checked at each render, so a problem is shown beside the text without holding it
  // back. In the trailer's description, any style other than "made-with" gets the co-author text,
  // so a third style would need its own case.
  return (
    <>
      <SettingsPageHeader title="Git, Commits & PRs" />
      <SettingsSection title="Committing">
        <ChoiceSetting
          name="defaultCommitAction"
          label="Default Commit Action"
          description="What the primary button in an agent thread does. The rest stay in its dropdown."
          options={[COMMIT, COMMIT_PUSH, BRANCH, { value: "commit-push-pr", label: "Commit & Create PR" }]}
        />
        <ChoiceSetting
          name="commitMessageSource"
          label="Commit Messages"
          description="AI reads the diff and writes a Conventional Commits message. Filenames just lists what changed, without a model call."
          options={[
            { value: "ai", label: "AI-generated" },
            { value: "files", label: "Filenames" },
          ]}
        />
        <SettingsChoiceRow<AutoCommit | "off">
          label="After An Agent Finishes"
          description="Run a commit action the moment a session completes, without opening the changes. Skipped when the session failed or changed nothing."
          value={autoCommit ?? "off"}
          options={[{ value: "off", label: "Do nothing" }, COMMIT, COMMIT_PUSH, BRANCH]}
          onChange={(action) => updateSettings({ autoCommit: action === "off" ? null : action })}
        />
      </SettingsSection>
      <SettingsSection title="Branches">
        <SettingsRow
          label="Branch Prefix"
          description="Prepended to branches agents create, e.g. “varo/fix-login”. Leave empty for no prefix."
        >
          <TextField
            className="set-medium is-code"
            aria-label="Branch Prefix"
            value={branchPrefix}
            error={branchPrefixProblem(branchPrefix)}
            onChange={(event) => updateSettings({ branchPrefix: event.target.value })}
          />
        </SettingsRow>
      </SettingsSection>
      <SettingsSection title="Attribution">
        <SwitchSetting
          name="commitAttribution"
          label="Commit Attribution"
          description="Add a trailer to commits an agent makes, marking them as agent-authored."
        />
        <ChoiceSetting
          name="attributionStyle"
          label="Trailer"
          description={
            attributionStyle === "made-with"
              ? "Writes “Made with Tarnwick”. A plain note — it does not touch contributor lists."
              : `Writes “Co-authored-by: Tarnwick <${buildSettings.agentEmail}>”. GitHub reads this one into contributor lists.`
          }
          options={[
            { value: "made-with", label: "Made with Tarnwick" },
            { value: "co-authored-by", label: "Co-authored-by" },
          ]}
        />
        <SwitchSetting
          name="prAttribution"
          label="PR Attribution"
          description="Add a Tarnwick footer to pull request descriptions."
        />
      </SettingsSection>
      <SettingsSection title="Reviewing Changes">
        <ChoiceSetting
          name="reviewedFiles"
          label="Reviewed Files"
          description="What happens to a file's row in the changes bar once you tick it off."
          options={[
            { value: "keep", label: "Keep listed, dimmed" },
            { value: "collapse", label: "Collapse into a group" },
            { value: "hide", label: "Hide" },
          ]}
        />
        <ChoiceSetting
          name="changesBar"
          label="Changes Bar"
          description="Whether the changes bar stays once every file in it has been reviewed. Hiding it also hides its commit button."
          options={[
            { value: "always", label: "Always show" },
            { value: "hide-when-reviewed", label: "Hide once all reviewed" },
          ]}
        />
        <ChoiceSetting
          name="sessionDiffStat"
          label="Session Diffstat"
          description="What the +adds / −dels beside a session in the sidebar counts. Files you have undone never count, either way."
          options={[
            { value: "total", label: "Everything the session changed" },
            { value: "unreviewed", label: "Only what is left to review" },
            { value: "off", label: "Hide" },
          ]}
        />
      </SettingsSection>
      <SettingsSection title="Pull Requests">
        <ChoiceSetting
          name="prDestination"
          label="Preferred PR Destination"
          description="Where new pull requests are opened by default, if the repository's address doesn't tell."
          options={[
            { value: "github", label: "GitHub" },
            { value: "gitlab", label: "GitLab" },
            { value: "bitbucket", label: "Bitbucket" },
          ]}
        />
      </SettingsSection>
    </>
  );
}
