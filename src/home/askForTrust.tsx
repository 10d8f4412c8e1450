/*
 * Asks the user to confirm working in a folder, once for a folder that isn't trusted yet and once
 * for the home folder when none is open. Both return the promise of the confirmation, so the
 * caller must await it and act on the boolean; nothing is stored here.
 */
import type { ReactNode } from "react";
import { Icon } from "../app/icons/Icon.tsx";
import { confirmAction } from "../app/notices/notices.ts";
import "./askForTrust.css";

/** The questions come up over the whole window and wait for their answer. */
export const askForTrust = (root: string): Promise<boolean> =>
  confirmAction({
    title: "Do you trust this folder?",
    message: (
      <FolderQuestion folder={root}>
        Agents can read and modify files and run commands in this folder. Only continue if you trust its
        contents.
      </FolderQuestion>
    ),
    confirmLabel: "Yes, trust folder",
  });

/**
 * Marked as dangerous, unlike the question above, because the agent would reach everything in the
 * home folder.
 */
export const askForHomeFolder = (home: string): Promise<boolean> =>
  confirmAction({
    title: "No folder is open",
    message: (
      <FolderQuestion folder={home}>
        The agent would work in your home folder, where it can read and modify everything. Better open the
        folder that it is about first.
      </FolderQuestion>
    ),
    confirmLabel: "Work there anyway",
    danger: true,
  });

/**
 * Declared below its users, which works because they run only after the module has been evaluated.
 */
const FolderQuestion = ({ folder, children }: { folder: string; children: ReactNode }) => (
  <div className="trust">
    <Icon name="lock" size={18} />
    <div>
      <p>{children}</p>
      <code>{folder}</code>
    </div>
  </div>
);
