import { type ComponentProps, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { letTrust } from "../../app/folderTrust/askForTrust.tsx";
import { useAnswer } from "../../app/useAnswer.ts";
import { useStored } from "../../app/useStored.ts";
import { mayStartOwnPrograms } from "../../services/orchestrator/ownPrograms.ts";
import { formerTerminal } from "../../services/terminals.ts";
import { mayAskGit, onTrustedRootsChanged } from "../../services/workspace/folderTrust.ts";
import { PtyTerminal } from "./PtyTerminal.tsx";

interface Props extends ComponentProps<typeof PtyTerminal> {
  /** "" for none that somebody else may have made. */
  folder: string;
}

/**
 * Terminals open by themselves, and the prompts of many shells ask git: in a stranger's folder that would start the
 * programs that its settings name.
 */
export function ShellInFolder({ folder, ...terminal }: Props) {
  const [isWanted, setWanted] = useState(() => !folder || formerTerminal(terminal.program.id) !== undefined);
  const isSafe = useStored(onTrustedRootsChanged, () => mayAskGit(folder));
  // A folder of a project that the user trusts, which is opened by itself.
  const isPart = useAnswer([folder], [], () => mayStartOwnPrograms(folder));
  if (isWanted || isSafe || isPart) return <PtyTerminal {...terminal} />;
  if (isPart === undefined) return null;
  return (
    <div className="term-waits">
      <p>
        The shell waits until you trust this folder: its git settings could start programs, and many prompts
        ask git.
      </p>
      <Button variant="primary" onClick={() => void letTrust(folder)}>
        Trust Folder…
      </Button>
      <Button onClick={() => setWanted(true)}>Start Anyway</Button>
    </div>
  );
}
