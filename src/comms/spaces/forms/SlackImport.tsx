/*
 * Offers the import of a Slack export and shows how it is going. The progress lives in the
 * slackImport store, outside the component, so it survives leaving the page. A job that the server
 * lists as unfinished is followed again when this mounts.
 */
import { useEffect, useRef, useSyncExternalStore } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { listSlackImports } from "../client.ts";
import { followImport, importFromSlack, putAwayOutcome, slackImport } from "../state/slackImport.ts";

export function SlackImport() {
  const { status, isRunning } = useSyncExternalStore(slackImport.subscribe, slackImport.get);
  const chooser = useRef<HTMLInputElement>(null);
  // The list is the owner's alone, as the import is.
  const { data } = useCloudQuery(["slack-imports"], listSlackImports);
  // The effect depends on the id, a plain string, so a freshly loaded list with the same job
  // doesn't start it again.
  const running = data?.find((job) => job.status === "queued" || job.status === "running")?.id;
  useEffect(() => {
    // Does nothing while this window already runs an import, because followImport returns at once
    // then.
    if (running) void followImport(running);
  }, [running]);
  if (!data) return null;
  return (
    <div className="spaces-import">
      <input
        ref={chooser}
        type="file"
        hidden
        accept=".zip,application/zip"
        onChange={({ target }) => {
          const [file] = target.files ?? [];
          // Emptying the input lets the same file be chosen again and still fire a change. The
          // file is taken out first, since this clears target.files too.
          target.value = "";
          if (file) void importFromSlack(file);
        }}
      />
      <Button
        variant="quiet"
        data-tip="Admins: import a Slack workspace export (.zip)"
        disabled={isRunning}
        onClick={() => chooser.current?.click()}
      >
        Import from Slack
      </Button>
      {status && (
        <p role="status">
          {status}
          {!isRunning && <IconButton icon="x" size={11} label="Dismiss" onClick={putAwayOutcome} />}
        </p>
      )}
    </div>
  );
}
