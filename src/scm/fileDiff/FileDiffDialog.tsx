import { useState } from "react";
import { Modal } from "../../app/controls/Modal.tsx";
import { changedPath } from "../../services/git/paths.ts";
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
  onClose(): void;
}

const TABS = ["Changes", "Diff", "Blame", "History"] as const;

/** All about one changed file. */
export function FileDiffDialog({ repository, path, staged, onClose }: FileDiffDialogProps) {
  const [tab, setTab] = useState<(typeof TABS)[number]>("Changes");
  const texts = useFileTexts(repository, path);
  const file = changedPath(path);
  return (
    <Modal title={file} width={1100} className="fdiff" onClose={onClose}>
      <div className="fdiff-tabs" role="tablist">
        {TABS.map((name) => (
          <button
            key={name}
            type="button"
            role="tab"
            aria-selected={name === tab}
            onClick={() => setTab(name)}
          >
            {name}
          </button>
        ))}
      </div>
      <div className="fdiff-body" role="tabpanel" aria-label={tab}>
        {tab === "Changes" && <HunksTab repository={repository} path={path} staged={staged} />}
        {tab === "Diff" && texts && <CompareTab path={file} {...texts} />}
        {tab === "Blame" && <BlameTab root={repository.root} path={path} />}
        {tab === "History" && texts && (
          <HistoryTab root={repository.root} path={path} working={texts.working} />
        )}
      </div>
    </Modal>
  );
}
