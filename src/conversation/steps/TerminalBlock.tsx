/*
 * Draws a terminal command with its state and its output. The output passes through newestOutput,
 * which limits its size, then through parseAnsi into styled segments. TerminalOutput shows these
 * as they come and switches to syntax highlighting only when the command is done, its output has
 * no escapes and a language was detected.
 */
import { useMemo } from "react";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { HighlightedCode } from "../../app/highlight/HighlightedCode.tsx";
import { Codicon } from "../../app/icons/Codicon.tsx";
import { currentThemeBase, onThemeChange } from "../../app/theme/theme.ts";
import { useStored } from "../../app/useStored.ts";
import { type AnsiSegment, hasAnsiEscapes, parseAnsi } from "../../lib/ansi/parseAnsi.ts";
import { ansiStyleToCss } from "../../lib/ansi/style.ts";
import type { TerminalChunk } from "../../lib/terminalChunks.ts";
import type { TerminalCard } from "../rows/types.ts";
import { useOpen } from "../state/keptState.tsx";
import { Disclosure } from "./Disclosure.tsx";
import { detectOutputLanguage } from "./outputLanguage.ts";
import { useToolDetail } from "./toolDetail.ts";
import { useFollowEnd } from "./useFollowEnd.ts";
import "./terminalBlock.css";

/** Characters; more than that would make the page slow, and nobody reads it in here. */
const MAX_DRAWN = 600_000;
/** A line takes as long to draw as so many characters, however short it is. */
const LINE_COST = 100;

/**
 * Keeps the end of the output within the limit. Going back from the newest chunk, it takes each
 * cost off the room until that falls below zero; if it doesn't, the same array is returned. Say
 * the newer chunks leave room for 100,000, and the next has 150,000 characters in 500 lines, a
 * cost of 200,000. Room is then -100,000, half that chunk's cost, so its first 75,000 characters
 * are dropped.
 */
function newestOutput(chunks: TerminalChunk[]): TerminalChunk[] {
  let room = MAX_DRAWN;
  // Even an empty text splits into one line and costs 100, so the division below can't be by zero.
  const costOf = (text: string) => text.length + LINE_COST * text.split("\n").length;
  const start = chunks.findLastIndex(({ text }) => {
    room -= costOf(text);
    return room < 0;
  });
  const cut = chunks[start];
  if (!cut) return chunks;
  // An estimate that takes the chunk's lines as evenly spread; the cut may fall inside a line.
  const dropped = Math.ceil((cut.text.length * -room) / costOf(cut.text));
  const marker: TerminalChunk = { text: "… earlier output isn't shown …\n", stream: "stdout" };
  return [marker, { ...cut, text: cut.text.slice(dropped) }, ...chunks.slice(start + 1)];
}

interface Props {
  card: TerminalCard;
  /** The newest row of a turn that goes on. */
  active: boolean;
  /** Open whatever the user chose: a search has led here. */
  found?: boolean;
}

export function TerminalBlock({ card, active, found = false }: Props) {
  const { chunks, done, exitCode, outcome } = card;
  const command = card.command.trim();
  const showsAll = useToolDetail() === "all";
  // Once the command is done and a newer row has come, the default turns to closed unless all
  // details are wanted.
  const [opened, toggle] = useOpen("terminal", showsAll || active || !done);
  const open = opened || found;
  return (
    <section className="terminal-block" aria-label={`Terminal: ${command || "command"}`}>
      <Disclosure
        open={open}
        onClick={toggle}
        className="terminal-head"
        data-tip={open ? "Collapse output" : "Expand output"}
      >
        <Codicon name="terminal" size={14} />
        {done ? "Ran terminal command" : "Running terminal command"}
        {!done && <span className="terminal-state">running…</span>}
        {outcome && <span className="terminal-state">{outcome}</span>}
        {done && exitCode !== undefined && (
          <span className={`terminal-state ${exitCode === 0 ? "is-ok" : "is-error"}`}>exit {exitCode}</span>
        )}
      </Disclosure>
      <div className="terminal-command">
        <span className="terminal-prompt" aria-hidden="true">
          $
        </span>
        {command ? <HighlightedCode code={command} lang="bash" /> : "(command)"}
      </div>
      {open && <TerminalOutput chunks={chunks} command={command} done={done} />}
    </section>
  );
}

interface OutputProps {
  chunks: TerminalChunk[];
  command: string;
  done: boolean;
}

function TerminalOutput({ chunks, command, done }: OutputProps) {
  // Recomputed only for a new array, so chunks added in place wouldn't show.
  const segments = useMemo(() => parseAnsi(newestOutput(chunks)), [chunks]);
  const body = useFollowEnd(!done, segments);
  const plain = useMemo(() => {
    // Escapes bring their own colours, which highlighting would lose, so such output stays with
    // StyledOutput. The check covers all chunks, even those cut from view.
    if (!done || hasAnsiEscapes(chunks)) return null;
    // Joined from the segments and not the chunks, so the size limit holds here too.
    const text = segments.map((segment) => segment.text).join("");
    const lang = text.trim() && detectOutputLanguage(command, text);
    return lang ? { text, lang } : null;
  }, [segments, chunks, command, done]);
  // Has to come after the hooks, which React needs in the same order at every render.
  if (segments.length === 0) return null;
  return (
    <div ref={body} className="terminal-output">
      {plain ? <HighlightedCode code={plain.text} lang={plain.lang} /> : <StyledOutput segments={segments} />}
    </div>
  );
}

/**
 * Error output gets its own class only where the segment sets no foreground colour, so a colour
 * chosen by the command wins.
 */
function StyledOutput({ segments }: { segments: AnsiSegment[] }) {
  const scheme = useStored(onThemeChange, currentThemeBase) === "light" ? "light" : "dark";
  return (
    <pre>
      {segments.map(({ text, style, stream }, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: output only grows at its end
          key={index}
          className={stream === "stderr" && !style.fg ? "terminal-stderr" : undefined}
          style={ansiStyleToCss(style, scheme)}
        >
          <LinkedText text={text} />
        </span>
      ))}
    </pre>
  );
}
