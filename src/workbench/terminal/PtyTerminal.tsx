/*
 * Ties a running terminal to the life of a div: the effect starts it at mount, and its dispose
 * function ends it at unmount. The handle passes calls on through a ref, so they do nothing while
 * no terminal runs.
 */
import { type Ref, useEffect, useImperativeHandle, useRef } from "react";
import { showError } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { type RunningTerminal, startTerminal, type TerminalProgram } from "./startTerminal.ts";
import type { TerminalHandle } from "./terminalHandle.ts";

interface PtyTerminalProps {
  /** Runs as long as the terminal is mounted; a later one is ignored. */
  program: TerminalProgram;
  /** Whether the terminal takes the focus as soon as it runs. */
  takesFocus: boolean;
  openLink(url: string): void;
  ref?: Ref<TerminalHandle>;
}

export function PtyTerminal({ program, takesFocus, openLink, ref }: PtyTerminalProps) {
  const container = useRef<HTMLDivElement>(null);
  const terminal = useRef<RunningTerminal | null>(null);
  // A ref keeps its first value, so later props can't restart the program.
  const first = useRef({ program, takesFocus });
  const latest = useLatest(openLink);
  useEffect(() => {
    if (!container.current) return;
    // Looks up openLink at the click, so a new callback works without a restart.
    const running = startTerminal(container.current, first.current.program, (url) => latest.current(url));
    terminal.current = running;
    if (first.current.takesFocus) running.focus();
    return running.dispose;
  }, [latest]);
  const type = (text: string) => {
    terminal.current?.type(text);
    terminal.current?.focus();
  };
  useImperativeHandle(ref, () => ({
    focus: () => terminal.current?.focus(),
    type,
    insert: type,
    fail: showError,
    // Without a terminal the answer is an empty list.
    running: async () => (await terminal.current?.running()) ?? [],
  }));
  return <div ref={container} className="term-pty" />;
}
