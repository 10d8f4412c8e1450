import { useRef, useSyncExternalStore } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { importFromSlack, slackImport } from "../state/slackImport.ts";

export function SlackImport() {
  const { status, isRunning } = useSyncExternalStore(slackImport.subscribe, slackImport.get);
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <div className="spaces-import">
      <input
        ref={chooser}
        type="file"
        hidden
        accept=".zip,application/zip"
        onChange={({ target }) => {
          const [file] = target.files ?? [];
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
      {status && <p role="status">{status}</p>}
    </div>
  );
}
