import { Button } from "../../app/controls/Button.tsx";
import { selectRepo } from "../../services/repos/index.ts";

/** In place of what can only be done on the computer where the session ran. */
export const AwayNote = ({ host, folder }: { host: string; folder: string }) => (
  <span className="commit-chip">
    <span className="commit-chip-note">This ran on {host}</span>
    <Button variant="quiet" onClick={() => selectRepo(folder)}>
      Connect
    </Button>
  </span>
);
