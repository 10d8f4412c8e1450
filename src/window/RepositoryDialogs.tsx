import { lazy, Suspense, useEffect } from "react";
import { useStored } from "../app/useStored.ts";
import { createState } from "../lib/createState.ts";
import { onRemoteOpenRequest } from "../services/remote/index.ts";

const CloneRepoModal = lazy(async () => ({ default: (await import("../scm/index.ts")).CloneRepoModal }));
const OpenRemoteRepoModal = lazy(async () => ({
  default: (await import("../scm/index.ts")).OpenRemoteRepoModal,
}));
const SshConnectModal = lazy(async () => ({
  default: (await import("./SshConnectModal.tsx")).SshConnectModal,
}));

type RepositoryDialog = "clone" | "remote" | "ssh";
const dialog = createState<{ shown: RepositoryDialog | null }>({ shown: null });

/** Asks for a repository from elsewhere: to clone it, to read it where it is, or to work on it there. */
export const showRepositoryDialog = (shown: RepositoryDialog): void => dialog.set({ shown });
const close = () => dialog.set({ shown: null });

export function RepositoryDialogs({ showHome }: { showHome(): void }) {
  const { shown } = useStored(dialog.subscribe, dialog.get);
  useEffect(() => onRemoteOpenRequest(() => showRepositoryDialog("ssh")), []);
  useEffect(() => {
    // A terminal on the host appears in the dock.
    if (shown === "ssh") showHome();
  }, [shown, showHome]);
  return (
    <Suspense>
      {shown === "clone" && <CloneRepoModal onClose={close} onCloned={close} />}
      {shown === "remote" && <OpenRemoteRepoModal onClose={close} onOpened={showHome} />}
      {shown === "ssh" && <SshConnectModal onClose={close} onConnected={close} />}
    </Suspense>
  );
}
