/*
 * Lets the user type a command, runs it through runCommandLine and prints its output as a growing
 * list of lines. The state "running" ties the parts together: while it is set the input is
 * disabled, Stop is shown and an effect guards the page; when it is cleared, that effect's cleanup
 * gives the focus back. Output arrives in pieces, which are added to the lines and also looked
 * through for the address of a local server. A parent can type, insert or print failures through
 * the handle.
 */
import {
  type KeyboardEvent,
  type Ref,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from "react";
import { Button } from "../../app/controls/Button.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { isFocusLost } from "../../app/lostFocus.ts";
import { currentThemeBase, onThemeChange } from "../../app/theme/theme.ts";
import { useStored } from "../../app/useStored.ts";
import { parseAnsi } from "../../lib/ansi/parseAnsi.ts";
import { ansiStyleToCss } from "../../lib/ansi/style.ts";
import { withKeyNames } from "../../lib/keyNames.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { localServerUrl } from "../../services/browser/localServerUrl.ts";
import type { SshTarget } from "../../services/ssh.ts";
import { guardPageCommand } from "../closing.ts";
import { type OutputLine, runCommandLine, shownOutput, withLine, withOutput } from "./runCommandLine.ts";
import type { TerminalHandle } from "./terminalHandle.ts";
import { useCommandHistory } from "./useCommandHistory.ts";

interface CommandTerminalProps {
  /** Default: this computer. */
  target?: SshTarget | undefined;
  /** Folder in which commands run here. Default: the open one. */
  root?: string | undefined;
  /** A command's output names a server on this computer. */
  onPreview?: ((url: string) => void) | undefined;
  /**
   * Gives the parent the same handle as the other kind of terminal.
   */
  ref?: Ref<TerminalHandle>;
}

const greeting = (target?: SshTarget): OutputLine => ({
  kind: "out",
  text: target
    ? `Connected to ${target.label} over SSH. Commands run on the remote host.`
    : withKeyNames("Tarnwick terminal — runs commands in your workspace. ⌘K for natural language."),
});

/** One command after the other, each checked by the user's rules and hooks before it runs. */
export function CommandTerminal({ target, root, onPreview, ref }: CommandTerminalProps) {
  const [lines, setLines] = useState<readonly OutputLine[]>(() => [greeting(target)]);
  const [text, setText] = useState("");
  // Holds the command together with the controller that stops it, so the two can't get out of
  // step.
  const [running, setRunning] = useState<{ command: string; stop: AbortController } | null>(null);
  const body = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const history = useCommandHistory();
  // Goes by the latest lines and not those of the render, since several lines can be added before
  // the next one.
  const print = (line: OutputLine) => setLines((all) => withLine(all, line));

  // Without a dependency list the handle is made anew after each render. That keeps the text and
  // the running command it reads up to date.
  useImperativeHandle(ref, () => ({
    focus: () => input.current?.focus(),
    type: (typed) => setText(typed),
    insert(added) {
      const { selectionStart, selectionEnd } = input.current ?? {};
      // Replaces the selection, or inserts at the cursor: "git log" with the cursor at 4 and "x "
      // added gives "git x log". Without an input element the addition goes to the end.
      setText(text.slice(0, selectionStart ?? text.length) + added + text.slice(selectionEnd ?? text.length));
      input.current?.focus();
    },
    fail: (message) => print({ kind: "err", text: message }),
    running: async () => (running ? [running.command] : []),
  }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the newest line is what one wants to see
  useEffect(() => {
    body.current?.scrollTo({ top: body.current.scrollHeight });
  }, [lines]);
  useEffect(() => {
    // The cleanup below runs both when the command is over and when the terminal is unmounted. In
    // the first case the abort comes too late to matter; in the second it stops the command.
    if (!running) return;
    const forget = guardPageCommand(running.command);
    return () => {
      forget();
      running.stop.abort();
      // The field was switched off meanwhile. Whoever has turned to something else goes on there.
      if (isFocusLost()) input.current?.focus();
    };
  }, [running]);

  const run = async () => {
    const command = text.trim();
    // One command at a time: a second would replace the controller by which the first can be
    // stopped.
    if (!command || running) return;
    setText("");
    history.add(command);
    print({ kind: "cmd", text: `$ ${command}` });
    const stop = new AbortController();
    setRunning({ command, stop });
    // The end of the output that is not yet a full line. Both streams share it.
    let unread = "";
    const onOutput = (text: string, stream: "stdout" | "stderr") => {
      setLines((all) => withOutput(all, { kind: stream === "stderr" ? "err" : "out", text }));
      // A server tells its address and goes on.
      unread += text;
      // Looks at full lines only, as an address may be split between two pieces. After "ready on
      // po" the end is 0 and nothing is looked at; after "rt 3000\nok" the line "ready on port
      // 3000" is, and "ok" waits.
      const end = unread.lastIndexOf("\n") + 1;
      showServer(unread.slice(0, end));
      unread = unread.slice(end);
    };
    // Belongs to this run, so each command reports one server at most. It and showServer must be
    // set before the command starts, because onOutput uses them.
    let hasPreview = false;
    const showServer = (output: string) => {
      const url = hasPreview ? undefined : localServerUrl(output);
      if (!url) return;
      hasPreview = true;
      onPreview?.(url);
    };
    try {
      const { code, stdout, stderr } = await runCommandLine(
        command,
        { target, root },
        { signal: stop.signal, onOutput },
      );
      // A last line without a line break is still waiting in unread.
      showServer(unread);
      // A silent command would otherwise leave no sign that it has ended.
      if (!stdout && !stderr) print({ kind: "out", text: `(exit ${code})` });
    } catch (error) {
      // Asks the signal and not the error, so whatever fails after Stop is reported as stopped.
      print({ kind: "err", text: stop.signal.aborted ? "Stopped." : messageOf(error) });
    }
    // Reached after success and failure alike, since the catch doesn't throw; the input would stay
    // disabled without it.
    setRunning(null);
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === "Enter") void run();
    // In a one-line input these keys would move the cursor, so their default is prevented.
    if (event.key !== "ArrowUp" && event.key !== "ArrowDown") return;
    event.preventDefault();
    const command = history.walk(event.key === "ArrowUp" ? -1 : 1);
    // Undefined means that there is no entry to go to, and what was typed stays.
    if (command !== undefined) setText(command);
  };
  return (
    <div className="term-lines">
      <div ref={body} className="term-body selectable" role="log">
        {lines.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other name than their place
          <Line key={index} line={line} />
        ))}
      </div>
      <div className="term-input">
        <span className="term-prompt">{target ? `${target.label} $` : "$"}</span>
        <input
          ref={input}
          aria-label="Command"
          placeholder={running ? "running…" : "type a command"}
          value={text}
          disabled={running !== null}
          spellCheck={false}
          autoComplete="off"
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKey}
        />
        {running && (
          <Button variant="quiet" icon="square" onClick={() => running.stop.abort()}>
            Stop
          </Button>
        )}
      </div>
    </div>
  );
}

function Line({ line: { kind, text } }: { line: OutputLine }) {
  // Subscribes to the theme, so lines already printed change their colours with it. Anything but
  // "light" counts as dark.
  const scheme = useStored(onThemeChange, currentThemeBase) === "light" ? "light" : "dark";
  const segments = useMemo(
    () => parseAnsi([{ text: shownOutput(text), stream: kind === "err" ? "stderr" : "stdout" }]),
    [text, kind],
  );
  // The typed command is shown as it is, without colour codes or links. This return has to come
  // after the hooks, which must run in the same order at each render.
  if (kind === "cmd") return <pre className="term-line term-cmd">{text}</pre>;
  return (
    <pre className={`term-line term-${kind}`}>
      {segments.map((segment, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line never changes
        <span key={index} style={ansiStyleToCss(segment.style, scheme)}>
          <LinkedText text={segment.text} />
        </span>
      ))}
    </pre>
  );
}
