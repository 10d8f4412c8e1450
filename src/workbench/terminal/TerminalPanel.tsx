/*
 * Shows a terminal that can be an interactive shell or a line for single commands, and lets the
 * user switch between the two. Each kind is mounted when it is first chosen and afterwards only
 * hidden, so what runs in it goes on. `handle` is the ref of the kind on show: the focus, dropped
 * paths and described commands go through it and need not know which kind they reach. Only the
 * question of what is still running goes to both.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { showError } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { hostOfFolder, pathOnHost } from "../../lib/folderAddress.ts";
import { isMac, withKeyNames } from "../../lib/keyNames.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { registerDropZone } from "../../services/dragAndDrop/index.ts";
import { createLocalStore } from "../../services/localStore.ts";
import { openWebLink } from "../../services/openWebLink.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import { parseSshTarget, type SshTarget, sshTerminalArgs } from "../../services/ssh.ts";
import { formerTerminal, isPtyAvailable } from "../../services/terminals.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import { goOnInTool, guardTool } from "../closing.ts";
import { CommandTerminal } from "./CommandTerminal.tsx";
import { DescribeBar } from "./DescribeBar.tsx";
import { argumentsFor } from "./droppedArguments.ts";
import { ShellInFolder } from "./ShellInFolder.tsx";
import type { TerminalProgram } from "./startTerminal.ts";
import type { TerminalHandle } from "./terminalHandle.ts";
import "./terminal.css";

interface TerminalPanelProps {
  /** Tells it from all others of the window. */
  name: string;
  /** Default: this computer. */
  target?: SshTarget | undefined;
  /** Folder to start in. Default: the open one. */
  cwd?: string | undefined;
  /** On the screen, and meant to be typed in: it takes the focus. */
  shown: boolean;
  /** The user does something in it. */
  onUsed?: () => void;
  /** Further buttons of its head. */
  tools?: ReactNode;
  /** Shows a server on this computer in the browser pane. */
  onPreview(url: string): void;
}

type Mode = "shell" | "commands";

const modeStore = createLocalStore<Mode>({
  key: "tarnwick.terminal.mode",
  // Nothing stored, or a value that is no mode, counts as "shell".
  read: (stored) => (stored === "commands" ? "commands" : "shell"),
});

/** The user's login shell, on a computer where ssh would begin in the home folder. */
const shellIn = (folder: string) => {
  // The `;` lets the shell start even if the folder is gone: `cd` then fails silently and the user
  // lands where ssh began. `exec` puts the login shell in the place of `sh`.
  const line = `cd ${quoteShellArg(folder)} 2>/dev/null; exec "$SHELL" -l`;
  // Quoted twice, as two shells read it: the account's shell on the host takes off the outer
  // quotes, `sh` the inner ones around the folder. `$SHELL` is thus filled in on the host, by
  // `sh`.
  return `exec sh -c ${quoteShellArg(line)}`;
};

function programFor(target: SshTarget | undefined, cwd: string): Omit<TerminalProgram, "id" | "tab"> {
  if (target) return { cmd: "ssh", args: sshTerminalArgs(target), host: target.label };
  const host = parseSshTarget(hostOfFolder(cwd));
  if (host) {
    return { cmd: "ssh", args: sshTerminalArgs(host, shellIn(pathOnHost(cwd))), host: host.label };
  }
  return isVirtualRoot(cwd) ? {} : { cwd };
}

/**
 * The user's own shell; or, chosen in its bar, a line for commands that the rules and hooks for shell commands
 * watch over. Each goes on while the other one is shown. A plain browser has the line only.
 */
export function TerminalPanel({ name, target, cwd, shown, onUsed, tools, onPreview }: TerminalPanelProps) {
  // A target, or a terminal of this name from before, opens as a shell whatever the user chose
  // last; the stored choice decides only for a new terminal of this computer.
  const [mode, setMode] = useState<Mode>(() => {
    if (!isPtyAvailable()) return "commands";
    return target || formerTerminal(name) ? "shell" : modeStore.get();
  });
  // The modes chosen so far. It only grows: taking one out would unmount its terminal.
  const [opened, setOpened] = useState<readonly Mode[]>([mode]);
  const [describing, setDescribing] = useState(false);
  // State without a setter: the shell's program stays as it was at the first render, even when
  // another folder is opened later.
  const [program] = useState((): TerminalProgram => {
    const folder = cwd ?? getWorkspaceRoot();
    return { ...programFor(target, folder), id: name, tab: { cwd: folder, ssh: target } };
  });
  // Empty with a target, so that ShellInFolder starts at once and doesn't ask about the trust of a
  // local folder.
  const folder = target ? "" : program.tab.cwd;
  const shell = useRef<TerminalHandle>(null);
  const commands = useRef<TerminalHandle>(null);
  // Another ref object for each mode, so effects that depend on `handle` run again after a switch.
  const handle = mode === "shell" ? shell : commands;
  useEffect(() => {
    if (shown) handle.current?.focus();
  }, [shown, handle]);
  const frame = useRef<HTMLElement>(null);
  const latestUsed = useLatest(onUsed);
  useEffect(() => {
    if (!frame.current) return;
    // A path with control characters makes `argumentsFor` throw before anything is inserted, so
    // one bad name among several leaves the line untouched and doesn't count as use.
    return registerDropZone(frame.current, (paths) => {
      try {
        handle.current?.insert(argumentsFor(paths));
        latestUsed.current?.();
      } catch (error) {
        showError(error);
      }
    });
  }, [handle, latestUsed]);

  useEffect(
    () =>
      guardTool(name, {
        async running() {
          // The hidden terminal is asked as well, as its program goes on. A kind that was never
          // opened has an empty ref and adds nothing.
          const running = [shell, commands].map(async ({ current }) => (await current?.running()) ?? []);
          return (await Promise.all(running)).flat();
        },
        focus: () => handle.current?.focus(),
      }),
    [name, handle],
  );

  const choose = (next: Mode) => {
    // A click on the mode already shown must not overwrite the stored one, which can differ when a
    // former terminal forced the shell.
    if (next !== mode) modeStore.set(next);
    setMode(next);
    if (!opened.includes(next)) setOpened([...opened, next]);
    goOnInTool(name);
  };
  const stopDescribing = () => {
    setDescribing(false);
    goOnInTool(name);
  };
  // Bound to the capture phase, so it sees a key before the terminal inside does. Each key press
  // counts as use, whether or not it is the shortcut.
  const onKey = (event: KeyboardEvent) => {
    onUsed?.();
    // In a shell Control+K cuts the line.
    const command = event.metaKey || (event.ctrlKey && (mode === "commands" || isMac()));
    if (!command || event.key.toLowerCase() !== "k" || event.shiftKey || event.altKey) return;
    event.preventDefault();
    // Without this the key would go on to the terminal and be typed there, too.
    event.stopPropagation();
    setDescribing(true);
  };
  return (
    <section ref={frame} className="term" onKeyDownCapture={onKey} onPasteCapture={onUsed}>
      <header className="term-head">
        {target ? (
          <span className="term-title">
            SSH · {target.label}
            {mode === "shell" && " · interactive"}
          </span>
        ) : (
          <ModeChoice mode={mode} onChoose={choose} />
        )}
        <span className="term-tools">
          <IconButton
            icon="sparkles"
            label="Describe a command"
            tip={withKeyNames("Natural language → command (⌘K)")}
            active={describing}
            onClick={() => setDescribing(true)}
          />
          {tools}
        </span>
      </header>
      {describing && (
        <DescribeBar
          onCommand={(command) => handle.current?.type(command)}
          onFailure={(message) => handle.current?.fail(message)}
          onClose={stopDescribing}
        />
      )}
      {opened.includes("shell") && (
        <div className="term-kind" hidden={mode !== "shell"}>
          <ShellInFolder
            ref={shell}
            folder={folder}
            program={program}
            takesFocus={shown || opened.length > 1}
            openLink={openWebLink}
          />
        </div>
      )}
      {opened.includes("commands") && (
        <div className="term-kind" hidden={mode !== "commands"}>
          <CommandTerminal ref={commands} target={target} root={cwd} onPreview={onPreview} />
        </div>
      )}
    </section>
  );
}

/**
 * Drawn in this order. `as const` keeps each `mode` a literal, which `onChoose` needs for its
 * `Mode`.
 */
const MODES = [
  { mode: "shell", label: "Shell", tip: "Your own shell, with everything that runs in it" },
  {
    mode: "commands",
    label: "Commands",
    tip: "One command at a time, checked by your permission rules and hooks",
  },
] as const;

/**
 * Without a pty there is nothing to choose, so a plain title stands in place of the buttons.
 */
function ModeChoice({ mode, onChoose }: { mode: Mode; onChoose(mode: Mode): void }) {
  if (!isPtyAvailable()) return <span className="term-title">Terminal</span>;
  return (
    <div className="term-modes" role="radiogroup" aria-label="Kind of terminal">
      {MODES.map(({ mode: other, label, tip }) => (
        // biome-ignore lint/a11y/useSemanticElements: drawn as a pair of buttons
        <button
          key={other}
          type="button"
          role="radio"
          aria-checked={mode === other}
          data-tip={tip}
          onClick={() => onChoose(other)}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
