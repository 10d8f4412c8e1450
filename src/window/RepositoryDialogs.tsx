import { lazy, Suspense } from "react";
import { useStored } from "../app/useStored.ts";
import { createState } from "../lib/createState.ts";

const CloneRepoModal = lazy(async () => ({ default: (await import("../scm/index.ts")).CloneRepoModal }));
const OpenRemoteRepoModal = lazy(async () => ({
  default: (await import("../scm/index.ts")).OpenRemoteRepoModal,
}));

type RepositoryDialog = "clone" | "remote";
const dialog = createState<{ shown: RepositoryDialog | null }>({ shown: null });

/** Asks for a repository from elsewhere: to clone it, or to read it where it is. */
export const showRepositoryDialog = (shown: RepositoryDialog): void => dialog.set({ shown });
const close = () => dialog.set({ shown: null });

export function RepositoryDialogs({ showHome }: { showHome(): void }) {
  const { shown } = useStored(dialog.subscribe, dialog.get);
  return (
    <Suspense>
      {shown === "clone" && <CloneRepoModal onClose={close} onCloned={close} />}
      {shown === "remote" && <OpenRemoteRepoModal onClose={close} onOpened={showHome} />}
    </Suspense>
  );
}
