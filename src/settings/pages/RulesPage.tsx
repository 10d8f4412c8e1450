/*
 * Shows the guidance that agents can find for the open workspace, and edits the one rule that goes
 * with the user instead of a project. The page follows the workspace root and the settings, and
 * hands each list a loader. A list loads when it mounts and not again, so the page puts whatever
 * may change the answer into the list's key: the root, and for project rules a counter that a
 * finished import raises. Lists that need a project are left out while there is no root; skills
 * and commands are still asked for then.
 */
import { type ReactNode, useEffect, useState } from "react";
import { type CustomCommand, listCustomCommands } from "../../agents/commands/customCommands.ts";
import {
  importRuleFromUrl,
  loadProjectRules,
  loadRootRules,
  loadSkills,
  loadSubagents,
  SUBAGENTS_FOLDER,
} from "../../agents/rules/index.ts";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsPageHeader, SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { showError } from "../../app/notices/notices.ts";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useAction } from "../../app/useAction.ts";
import { useStored } from "../../app/useStored.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { updateSettings } from "../../services/settings/appSettings.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { SwitchSetting, useSettings } from "../settingRows.tsx";

/**
 * The one shape that rules, skills, subagents and commands are brought to before they are listed.
 * `path` is shown as text and not opened, so it may also hold words in place of a path.
 */
interface GuidanceEntry {
  name: string;
  description?: string | undefined;
  path?: string | undefined;
}

export function RulesPage() {
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  const { userRules } = useSettings();
  // Part of the key of Project Rules alone. With the root `/p`, an import turns `rules /p 0` into
  // `rules /p 1`; React then mounts a new section, which loads again, while the other lists stay
  // as they are.
  const [changes, setChanges] = useState(0);
  const [owner, setOwner] = useState<"user" | "team">("user");
  const header = (
    <>
      <SettingsPageHeader title="Rules, Skills, Subagents" />
      <SuiteTabs label="Whose" tabs={OWNERS} value={owner} onChange={setOwner} />
    </>
  );
  // This return has to stay below the hooks, as React needs them called in the same order on each
  // render. It also takes the lists off the page, so that going back to User mounts and loads them
  // anew.
  if (owner === "team")
    return (
      <>
        {header}
        <SettingsSection>
          <SettingsRow label="Team configs are managed by your workspace owner." />
        </SettingsSection>
      </>
    );
  return (
    <>
      {header}
      <SettingsSection>
        <SwitchSetting
          name="includeThirdParty"
          label="Include third-party Plugins, Skills, and other configs"
          description="Also follow the rules and skills in the folders of other tools: .cursor, .claude, .codex and .agents."
        />
      </SettingsSection>
      <SettingsSection title="Rules">
        <SettingsRow stacked label="User Rule" description="Always in context, across every project.">
          <TextArea
            rows={5}
            aria-label="User Rule"
            placeholder="Personal, global rules applied to every project…"
            value={userRules}
            onChange={(event) => updateSettings({ userRules: event.target.value })}
          />
        </SettingsRow>
        {root && <ImportRuleRow onImported={() => setChanges(changes + 1)} />}
      </SettingsSection>
      {root && (
        <GuidanceSection
          key={`rules ${root} ${changes}`}
          title="Project Rules"
          load={() => loadAllRules(root)}
          empty={
            <>
              Rules are <code>.mdc</code> files in <code>.tarnwick/rules</code>; agents also follow the
              folder's <code>AGENTS.md</code>.
            </>
          }
        />
      )}
      <GuidanceSection
        key={`skills ${root}`}
        title="Skills"
        hasFolder
        load={() => loadSkills(root)}
        empty={
          <>
            A skill is a folder with a <code>SKILL.md</code> in <code>~/.tarnwick/skills</code> or the
            project's <code>.tarnwick/skills</code>.
          </>
        }
      />
      {root && (
        <GuidanceSection
          key={`subagents ${root}`}
          title="Subagents"
          load={() => loadSubagents(root)}
          empty={
            <>
              A subagent is a Markdown file in the project's <code>{SUBAGENTS_FOLDER}</code>.
            </>
          }
        />
      )}
      <GuidanceSection
        key={`commands ${root}`}
        title="Commands"
        hasFolder
        load={() => listCustomCommands(root).then(asEntries)}
        empty={
          <>
            A command is a Markdown file in <code>~/.tarnwick/commands</code> or the project's{" "}
            <code>.tarnwick/commands</code>.
          </>
        }
      />
    </>
  );
}

/**
 * `as const` keeps the values as the literals "user" and "team". As plain strings they would no
 * longer fit the state that `setOwner` takes.
 */
const OWNERS = [
  ["user", "User"],
  ["team", "Team"],
] as const;

/**
 * Reads both sources at once and puts the root's own rules first, under a fixed name, if there are
 * any. When either read fails, the whole promise fails, and the section falls back to its empty
 * hint even if the other one found rules.
 */
async function loadAllRules(root: string): Promise<GuidanceEntry[]> {
  const [forAll, rules] = await Promise.all([loadRootRules(root), loadProjectRules(root)]);
  return [...(forAll ? [{ name: "Project rules", path: forAll.path }] : []), ...rules];
}

/**
 * Writes a command as it is typed: `deploy` becomes `/deploy`. One without a path says where it
 * comes from if its source is "user"; with another source it has no path, and the list then shows
 * just the description.
 */
const asEntries = (commands: CustomCommand[]): GuidanceEntry[] =>
  commands.map(({ name, description, path, source }) => ({
    name: `/${name}`,
    description,
    path: path ?? (source === "user" ? "yours, in every project" : undefined),
  }));

interface GuidanceSectionProps {
  title: string;
  /** Called once; another key asks again. */
  load(): Promise<GuidanceEntry[]>;
  /**
   * Stands as the description of the single row that replaces an empty list, so it should say how
   * to make a first entry.
   */
  empty: ReactNode;
  /** Such files can lie in the user's own folder too. */
  hasFolder?: boolean;
}

/** What the agents find, with where it lies. */
function GuidanceSection({ title, load, empty, hasFolder }: GuidanceSectionProps) {
  // Without a bridge there is nothing that could open the folder, so the button is left out even
  // where `hasFolder` is set.
  const bridge = getDesktopBridge();
  // null means still loading and shows neither rows nor the empty hint, which would otherwise
  // flash up before the first answer. An empty array means that the answer is in.
  const [entries, setEntries] = useState<GuidanceEntry[] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: see `load`
  useEffect(() => {
    // A failed load is turned into an empty list, so the section ends with the same hint as when
    // nothing was found.
    load().then(setEntries, () => setEntries([]));
  }, []);
  return (
    <SettingsSection title={title}>
      {entries?.length === 0 && (
        <SettingsRow label={`No ${title} Yet`} description={empty}>
          {hasFolder && bridge && (
            <Button variant="quiet" icon="folder" onClick={() => bridge.openConfigFolder().catch(showError)}>
              Open config folder
            </Button>
          )}
        </SettingsRow>
      )}
      {entries?.map(({ name, description, path }) => (
        <SettingsRow
          key={path ?? name}
          label={name}
          description={[description, path].filter(Boolean).join(" · ")}
        />
      ))}
    </SettingsSection>
  );
}

function ImportRuleRow({ onImported }: { onImported(): void }) {
  const [address, setAddress] = useState("");
  const { busy, error, run } = useAction();
  const [note, setNote] = useState("");
  // Takes away the old note first, so that an earlier success doesn't stand beside a new attempt.
  // The address is emptied after the import has succeeded; when it fails, the text stays for
  // another try and the page isn't told to reload its rules.
  const bring = async () => {
    setNote("");
    await run(async () => {
      const path = await importRuleFromUrl(address.trim());
      setAddress("");
      setNote(`Imported → ${path}`);
      onImported();
    });
  };
  return (
    <SettingsRow
      stacked
      label="Import remote rule"
      description="Adds a rule file from the web to this project."
    >
      <form
        className="set-line"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void bring();
        }}
      >
        <TextField
          aria-label="Address of the rule"
          placeholder="https://…/rule.mdc"
          value={address}
          error={error}
          hint={note}
          onChange={(event) => setAddress(event.target.value)}
        />
        <Button type="submit" busy={busy} disabled={!address.trim()}>
          Import
        </Button>
      </form>
    </SettingsRow>
  );
}
