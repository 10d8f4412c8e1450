import { type ComponentProps, useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { letTrust } from "../../app/folderTrust/askForTrust.tsx";
import { onceStarted } from "../../services/orchestrator/index.ts";
import { mayAskGit } from "../../services/orchestrator/ownPrograms.ts";
import { formerTerminal } from "../../services/terminals.ts";
import { mayRunGitPrograms, onTrustedRootsChanged } from "../../services/workspace/folderTrust.ts";
import { PtyTerminal } from "./PtyTerminal.tsx";

const LOOK_AGAIN_MS = 3000;

type State = "looks" | "waits" | "runs";

interface Props extends ComponentProps<typeof PtyTerminal> {
  /** "" for none that somebody else may have made. */
  folder: string;
}

/**
 * Terminals open by themselves, and the prompts of many shells ask git: in a stranger's folder that would start the
 * programs that its settings name.
 */
export function ShellInFolder({ folder, ...terminal }: Props) {
  const [state, setState] = useState<State>(() => {
    const hasStarted = formerTerminal(terminal.program.id) !== undefined;
    return !folder || hasStarted || mayRunGitPrograms(folder) ? "runs" : "looks";
  });
  const runs = state === "runs";
  useEffect(() => {
    if (runs) return;
    let isOver = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = async () => {
      const isSafe = await onceStarted(() => mayAskGit(folder)).catch(() => null);
      if (isOver) return;
      setState(isSafe ? "runs" : "waits");
      clearTimeout(timer);
      // Nobody could look, as where the folder's drive is missing.
      if (isSafe === null) timer = setTimeout(look, LOOK_AGAIN_MS);
    };
    void look();
    const stop = onTrustedRootsChanged(() => void look());
    return () => {
      isOver = true;
      clearTimeout(timer);
      stop();
    };
  }, [folder, runs]);
  if (runs) return <PtyTerminal {...terminal} />;
  if (state === "looks") return null;
  return (
    <div className="term-waits">
      <p>
        The shell waits until you trust this folder: its git settings could start programs, and many prompts
        ask git.
      </p>
      <Button variant="primary" onClick={() => void letTrust(folder)}>
        Trust Folder…
      </Button>
      <Button onClick={() => setState("runs")}>Start Anyway</Button>
    </div>
  );
}
