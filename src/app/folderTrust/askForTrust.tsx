/*
 * Puts the questions about trusting a folder to the user and hands the answer back as a promise.
 * Yes-or-no questions go through confirmAction, and the one about the home folder goes through
 * chooseAction because it has two ways forward besides dismissal. Only letTrust records an answer,
 * by calling trustRoot; whoever calls one of the other questions has to act on the result. The
 * folder's path is shown in each dialog, so that the user sees what the answer is about.
 */
import type { ReactNode } from "react";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { AgreedText } from "../controls/AgreedText.tsx";
import { Icon } from "../icons/Icon.tsx";
import { chooseAction, confirmAction } from "../notices/notices.ts";
import "./askForTrust.css";

const FOR_AGENTS =
  "Agents can read and modify files and run commands in this folder. Only continue if you trust its contents.";
/**
 * Takes the place of the text for agents when isForGit is set. It names agents as well, because
 * the yes is stored for the folder as a whole and not for git alone.
 */
const FOR_GIT =
  "What you want to do changes this repository, and git may run programs that lie in it. Only continue if you trust its contents: agents can then work here, too.";

/** The questions come up over the whole window and wait for their answer. */
export const askForTrust = (root: string, reason = "", isForGit = false): Promise<boolean> =>
  confirmAction({
    title: "Do you trust this folder?",
    message: (
      <FolderQuestion folder={root}>
        {isForGit ? FOR_GIT : FOR_AGENTS} {reason}
      </FolderQuestion>
    ),
    confirmLabel: "Yes, trust folder",
  });

/** Asks, and remembers a yes. `isForGit`: git is to change something there. */
export async function letTrust(folder: string, { isForGit = false } = {}): Promise<boolean> {
  const yes = await askForTrust(folder, "", isForGit);
  // A no is not stored here, so the next call asks again. The answer is also returned, so that the
  // caller can give up what it was about to do.
  if (yes) trustRoot(folder);
  return yes;
}

/** About what has come into a trusted folder since. */
export const askAboutCommands = (root: string, commands: readonly string[]): Promise<boolean> =>
  confirmAction({
    title: "Let this folder run more?",
    message: (
      <div className="trust">
        <Icon name="lock" size={18} />
        <div>
          <p>This lies in a folder that you trust, and would run without a question:</p>
          <AgreedText className="trust-programs" text={commands.join("\n")} />
          <p>Until you agree, it stays off. Don't agree for somebody else's changes that you only look at.</p>
          <code>{root}</code>
        </div>
      </div>
    ),
    cancelLabel: "Keep It Off",
    confirmLabel: "Let It Run",
    danger: true,
  });

/** To open the right folder is the answer that most people want. */
export const askForHomeFolder = (home: string): Promise<"home" | "open" | null> =>
  chooseAction<"home" | "open">({
    title: "No folder is open",
    message: (
      <FolderQuestion folder={home}>
        The agent would work in your home folder, where it can read and modify everything. Better open the
        folder that it is about first.
      </FolderQuestion>
    ),
    choices: [
      { value: "home", label: "Work there anyway" },
      { value: "open", label: "Open Folder…" },
    ],
  });

interface FolderQuestionProps {
  folder: string;
  children: ReactNode;
}

/**
 * Defined below the functions that use it, which works because they reach for it only when called,
 * after the whole module has been evaluated.
 */
const FolderQuestion = ({ folder, children }: FolderQuestionProps) => (
  <div className="trust">
    <Icon name="lock" size={18} />
    <div>
      <p>{children}</p>
      <code>{folder}</code>
    </div>
  </div>
);
