import { useEffect, useReducer, useState } from "react";
import { showToast } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { CloudError } from "../../services/controlPlane/client.ts";
import { keepAsking } from "../../services/controlPlane/keepAsking.ts";
import { DocSync } from "./sync/docSync.ts";
import { sendLeftDocs } from "./sync/leftDocs.ts";

const COPY_IT = "What you wrote stays here until you leave: export or copy it.";
/** By the status with which it is refused what was written. */
const REFUSALS: Partial<Record<number, string>> = {
  403: `You can only view this document now. ${COPY_IT}`,
  404: `This document was deleted, or isn't shared with you any more. ${COPY_IT}`,
};

/** What couldn't be sent while the document was open goes out as soon as it can. */
async function leave(sync: DocSync, isRefused: boolean): Promise<void> {
  if ((await sync.close()) || isRefused) return;
  showToast(`Your last changes to “${sync.meta?.title}” will be sent as soon as the server answers again.`);
  await sendLeftDocs();
}

/** The open document, drawn again whenever others change it. Null until it is there. */
export function useDocSync(id: string) {
  const [sync, setSync] = useState<DocSync | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isRefused, setRefused] = useState(false);
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const opened = new DocSync(id);
    let isRefusedNow = false;
    const report = (reason: unknown) => {
      const refusal = opened.meta && reason instanceof CloudError ? REFUSALS[reason.status] : undefined;
      isRefusedNow = refusal !== undefined;
      setRefused(isRefusedNow);
      setError(refusal ?? (reason === null ? null : messageOf(reason)));
    };
    opened.onError = report;
    opened.onRemote = redraw;
    const giveUp = keepAsking(
      () => opened.open(),
      () => setSync(opened),
      (_problem, reason) => report(reason),
    );
    return () => {
      giveUp();
      opened.onError = () => {};
      opened.onRemote = () => {};
      setSync(null);
      void leave(opened, isRefusedNow);
    };
  }, [id]);
  return { sync, error, isRefused, redraw };
}
