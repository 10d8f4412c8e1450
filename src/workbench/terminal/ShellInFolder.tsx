import { type ComponentProps, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { letTrust } from "../../app/folderTrust/askForTrust.tsx";
import { useStored } from "../../app/useStored.ts";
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
  if (isWanted || isSafe) return <PtyTerminal {...terminal} />;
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
