import { lazy, Suspense, useRef, useState } from "react";
import { IconButton } from "../app/controls/Button.tsx";
import { showError } from "../app/notices/notices.ts";
import { useStored } from "../app/useStored.ts";
import { RunOnMenu } from "../scm/runOn/RunOnMenu.tsx";
import {
  dismissRepo,
  getSelectedRepo,
  listRepos,
  onSelectedRepoChanged,
  openFolder,
  type RepoEntry,
  selectRepo,
} from "../services/repos/index.ts";

const CloneRepoModal = lazy(async () => ({ default: (await import("../scm/index.ts")).CloneRepoModal }));
const OpenRemoteRepoModal = lazy(async () => ({
  default: (await import("../scm/index.ts")).OpenRemoteRepoModal,
}));

/** The way to another place to work in. */
export function RunOnButton({ showHome }: { showHome(): void }) {
  const active = useStored(onSelectedRepoChanged, getSelectedRepo);
  const [repos, setRepos] = useState<readonly RepoEntry[]>([]);
  const [open, setOpen] = useState<"menu" | "clone" | "remote" | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const close = () => setOpen(null);
  const read = () => void listRepos().then(setRepos, showError);
  return (
    <>
      <IconButton
        ref={button}
        icon="folder-plus"
        size={14}
        label="Run Tarnwick anywhere"
        tip="Run Tarnwick anywhere…"
        aria-haspopup="menu"
        aria-expanded={open === "menu"}
        active={open === "menu"}
        onClick={() => {
          if (open === "menu") return close();
          read();
          setOpen("menu");
        }}
      />
      {open === "menu" && (
        <RunOnMenu
          anchor={button}
          repos={repos}
          active={active}
          onClose={close}
          onSelectRepo={(path) => {
            selectRepo(path);
            showHome();
          }}
          onCloseRepo={(path) => {
            dismissRepo(path);
            read();
          }}
          onOpenFolder={() => void openFolder().catch(showError)}
          onCloneGitHub={() => setOpen("clone")}
          onOpenRemote={() => setOpen("remote")}
        />
      )}
      <Suspense>
        {open === "clone" && <CloneRepoModal onClose={close} onCloned={close} />}
        {open === "remote" && <OpenRemoteRepoModal onClose={close} onOpened={showHome} />}
      </Suspense>
    </>
  );
}
