/*
 * Shows one changed file in a modal with four tabs. The content of a tab is mounted only while it
 * is selected, so what it keeps in its own state is gone after a switch. The texts are read here
 * instead, for Diff and History to share, and those two stay blank until the texts are there.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { changedPath } from "../../services/git/paths.ts";
import { Tabs } from "../controls/Tabs.tsx";
import type { RepositoryProps } from "../repository/useRepository.ts";
import { BlameTab } from "./BlameTab.tsx";
import { CompareTab } from "./CompareTab.tsx";
import { HistoryTab } from "./HistoryTab.tsx";
import { HunksTab } from "./HunksTab.tsx";
import { useFileTexts } from "./useFileTexts.ts";
import "./fileDiff.css";

interface FileDiffDialogProps extends RepositoryProps {
  path: string;
  /** Opened from the list of what is staged. */
  staged: boolean;
  /** Commit to compare with, for a file that is the same in the last one. */
  base?: string | undefined;
  /** Offers to go on in the editor. */
  onOpenFile?(): void;
  onClose(): void;
}

/**
 * The keys are the ids that `tab` can have, and their order is that of the buttons.
 */
const TABS = { changes: "Changes", diff: "Diff", blame: "Blame", history: "History" };

/** All about one changed file. */
export function FileDiffDialog({ repository, path, staged, base, onOpenFile, onClose }: FileDiffDialogProps) {
  // A file with a `base` is the same in the last commit, so "Changes" would have nothing to show.
  // This is read at the first render only; a later `base` doesn't switch the tab.
  const [tab, setTab] = useState<keyof typeof TABS>(base ? "diff" : "changes");
  const texts = useFileTexts(repository, path, base);
  const file = changedPath(path);
  return (
    <Modal
      title={file}
      width={1100}
      className="fdiff"
      footer={onOpenFile && <Button onClick={onOpenFile}>Open in Editor</Button>}
      onClose={onClose}
    >
      <Tabs tabs={TABS} selected={tab} onSelect={setTab} />
      <div className="fdiff-body" role="tabpanel" aria-label={TABS[tab]}>
        {tab === "changes" && <HunksTab repository={repository} path={path} staged={staged} />}
        {tab === "diff" && texts && <CompareTab path={file} {...texts} />}
        {tab === "blame" && <BlameTab root={repository.root} path={path} />}
        {tab === "history" && texts && (
          <HistoryTab root={repository.root} path={path} working={texts.working} />
        )}
      </div>
    </Modal>
  );
}
