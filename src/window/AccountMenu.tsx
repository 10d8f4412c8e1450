/*
 * Provides the account menu, the names it shows and the way to sign out. Signing out first gathers
 * busy agents, running commands and unsaved pages, and asks before it ends them. Only after
 * consent are agents cancelled, terminals ended and the account left, in that order. The list of
 * commands from the user, the page and the orchestrator is exported on its own.
 */
import { useState } from "react";
import { useNavigate } from "react-router";
import { useFleet } from "../agents/index.ts";
import { isBusy } from "../agents/session/record.ts";
import { ProfileMenu, type ProfileMenuProps } from "../app/menu/ProfileMenu.tsx";
import { mayStop } from "../app/notices/notices.ts";
import { useStored } from "../app/useStored.ts";
import { FeedbackModal } from "../home/dialogs/FeedbackModal.tsx";
import { nameCommands } from "../lib/format/runningCommands.ts";
import { getAccount, maskedEmail, signOut } from "../services/account.ts";
import { unsavedPages } from "../services/browser/index.ts";
import { requestSettings } from "../services/buses.ts";
import { commandsLeftRunning } from "../services/orchestrator/index.ts";
import { loadSettings, onSettingsChange } from "../services/settings/appSettings.ts";
import { commandsInTerminals, endFormerTerminals } from "../services/terminals.ts";
import { getCommandRuns } from "../services/userCommands.ts";
import { getPageCommands } from "../workbench/index.ts";

/** What signing in or out ends beside agents and terminals: it starts the local service anew, and leaves the view. */
export async function commandsOfSignIn(): Promise<string[]> {
  // Finished runs are dropped, and the others give their command line.
  const ofUser = getCommandRuns().flatMap(({ cmd, done }) => (done ? [] : cmd));
  const ofPage = getPageCommands().running.map(({ line }) => line);
  // If this lookup fails, it counts as no commands, so it can't keep the user from signing out.
  return [...ofUser, ...ofPage, ...(await commandsLeftRunning().catch(() => []))];
}

/** Answers the function that signs the user out and shows the way back in. Agents can't work without an account. */
export function useSignOut(): () => void {
  const navigate = useNavigate();
  const fleet = useFleet();
  return async () => {
    const busy = fleet.agents.filter(isBusy);
    // Three busy agents read "3 agents". The wording for zero is never used, as the next list
    // leaves it out.
    const agents = busy.length === 1 ? "one agent" : `${busy.length} agents`;
    const commands = nameCommands([...(await commandsInTerminals()), ...(await commandsOfSignIn())]);
    const ended = busy.length > 0 ? [agents, ...commands] : commands;
    // Nothing has been stopped up to here, so a refusal leaves everything running.
    if (!(await mayStop(ended, "Signing out", "Stop and Sign Out", await unsavedPages()))) return;
    // Agents are cancelled while the account is still there, before signOut.
    for (const { id } of busy) fleet.cancel(id);
    endFormerTerminals();
    signOut();
    // Replaces the entry in the history, so going back doesn't return to the page that was left.
    navigate("/welcome", { replace: true });
  };
}

/** The name and address of the user, as far as they may be shown. */
export function useAccountNames(): { name?: string | undefined; email?: string | undefined } {
  // Follows the settings, so hiding the address takes effect without opening the menu anew.
  const hideEmail = useStored(onSettingsChange, loadSettings).hideEmail;
  const account = getAccount();
  // A name of spaces is trimmed to nothing and gives way to the first name.
  return {
    name: account?.name?.trim() || account?.firstName,
    email: hideEmail ? maskedEmail(account?.email ?? "") : account?.email,
  };
}

/**
 * The menu's alignment and the way to the language models must be given; the label may be left
 * out.
 */
type AccountMenuProps = Required<Pick<ProfileMenuProps, "align" | "onLanguageModels">> &
  Pick<ProfileMenuProps, "label">;

/**
 * Both hooks are called within the markup. That works because they run in each render, with no
 * condition before them.
 */
export function AccountMenu(props: AccountMenuProps) {
  const [isFeedbackOpen, setFeedbackOpen] = useState(false);
  return (
    <>
      <ProfileMenu
        {...props}
        {...useAccountNames()}
        onSettings={() => requestSettings("general")}
        onFeedback={() => setFeedbackOpen(true)}
        onSignOut={useSignOut()}
      />
      {isFeedbackOpen && <FeedbackModal onClose={() => setFeedbackOpen(false)} />}
    </>
  );
}
