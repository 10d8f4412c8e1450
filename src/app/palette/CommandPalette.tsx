import { type KeyboardEvent, type ReactNode, useEffect, useId, useMemo, useRef, useState } from "react";
import { Modal } from "../controls/Modal.tsx";
import { ShortcutKeys } from "../controls/ShortcutKeys.tsx";
import { Icon, type IconName } from "../icons/Icon.tsx";
import { useLatest } from "../popup/dismiss.ts";
import { rankCommands } from "./score.ts";
import "./palette.css";

export interface PaletteCommand {
  /** Unique in the list. */
  id: string;
  title: string;
  /** Heading under which it is listed. */
  section: string;
  icon?: IconName;
  /** Drawn in place of an icon. */
  mark?: ReactNode;
  /** Shown as key caps; the palette itself acts on no such key. */
  shortcut?: string;
  /** More words that find it. */
  keywords?: string;
  /** What it does, shown at the bottom while the row is active. */
  tip?: string;
  /** Quieter text after the title. */
  detail?: string;
  run(): void;
}

interface CommandPaletteProps {
  commands: readonly PaletteCommand[];
  /** Further results for a query that is not blank; listed as they come. */
  search?(query: string): PaletteCommand[];
  /** What takes a moment to be found; listed last. */
  searchFurther?(query: string): Promise<PaletteCommand[]>;
  /** Chooses and orders the rows in the palette's place. */
  rank?(query: string, commands: readonly PaletteCommand[]): PaletteCommand[];
  title?: string;
  placeholder?: string;
  /** In place of the rows when there are none. */
  emptyText?: string;
  /** What to know of every list, below the rows. */
  note?: string | undefined;
  onClose(): void;
}

/** One query box over everything that the window can do. */
export function CommandPalette({
  commands,
  search,
  searchFurther,
  rank = rankCommands,
  title = "Command palette",
  placeholder = "Search files, actions, agents…",
  emptyText = "No matching commands",
  note,
  onClose,
}: CommandPaletteProps) {
  const [query, setQuery] = useState("");
  /** What was pointed at or gone to; it stays so when rows come before it. */
  const [chosen, setChosen] = useState<string | null>(null);
  const listId = useId();
  const further = useFurther(query, searchFurther);
  const found = useMemo(
    () => [...rank(query, commands), ...(query.trim() ? (search?.(query) ?? []) : [])],
    [query, commands, search, rank],
  );
  const rows = [...found, ...further];
  const active = Math.max(
    0,
    rows.findIndex(({ id }) => id === chosen),
  );
  const current = rows[active];

  /** The query for which Enter was pressed before anything was found. */
  const awaited = useRef<string | null>(null);
  const run = (command: PaletteCommand | undefined) => {
    awaited.current = command ? null : query;
    if (!command) return;
    command.run();
    onClose();
  };
  const latestRun = useLatest(run);
  useEffect(() => {
    if (current && query.trim() && awaited.current === query) latestRun.current(current);
  }, [current, query, latestRun]);
  const onKey = (event: KeyboardEvent) => {
    const actions: Record<string, () => void> = {
      ArrowDown: () => setChosen((rows[active + 1] ?? current)?.id ?? null),
      ArrowUp: () => setChosen((rows[active - 1] ?? current)?.id ?? null),
      Enter: () => run(current),
    };
    const action = actions[event.key];
    if (!action) return;
    event.preventDefault();
    action();
  };

  return (
    <Modal plain title={title} width={620} className="palette" onClose={onClose}>
      <div className="palette-query">
        <Icon name="search" size={16} />
        <input
          data-autofocus
          role="combobox"
          aria-expanded="true"
          aria-controls={listId}
          aria-activedescendant={current && `${listId}-${active}`}
          aria-label={placeholder.replace(/…$/, "")}
          placeholder={placeholder}
          spellCheck={false}
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            setChosen(null);
          }}
          onKeyDown={onKey}
        />
      </div>
      <div className="palette-list" id={listId} role="listbox" aria-label="Commands">
        {rows.length === 0 && <p className="palette-none">{emptyText}</p>}
        {rows.map((command, index) => (
          <div key={command.id} role="presentation">
            {command.section !== rows[index - 1]?.section && (
              <div className="menu-label">{command.section}</div>
            )}
            <PaletteRow
              id={`${listId}-${index}`}
              command={command}
              active={index === active}
              onPoint={() => setChosen(command.id)}
              onRun={() => run(command)}
            />
          </div>
        ))}
        {note && <p className="palette-none">{note}</p>}
      </div>
      <footer className="palette-foot">
        <span>{current?.tip ?? "↑↓ to navigate · ↵ to run · esc to close"}</span>
        <span className="palette-run">
          <ShortcutKeys keys="↵" /> run
        </span>
      </footer>
    </Modal>
  );
}

const NOTHING: PaletteCommand[] = [];

/** Results of an earlier query would stand under the user's next key. */
function useFurther(query: string, search: CommandPaletteProps["searchFurther"]): PaletteCommand[] {
  const [found, setFound] = useState({ query: "", rows: NOTHING });
  useEffect(() => {
    if (!search || !query.trim()) return;
    let isWanted = true;
    search(query).then(
      (rows) => isWanted && setFound({ query, rows }),
      () => undefined,
    );
    return () => {
      isWanted = false;
    };
  }, [query, search]);
  return found.query === query ? found.rows : NOTHING;
}

interface PaletteRowProps {
  id: string;
  command: PaletteCommand;
  active: boolean;
  onPoint(): void;
  onRun(): void;
}

function PaletteRow({ id, command, active, onPoint, onRun }: PaletteRowProps) {
  return (
    // The query box keeps the focus, and with it the keyboard.
    <button
      type="button"
      id={id}
      ref={(row) => {
        if (active) row?.scrollIntoView?.({ block: "nearest" });
      }}
      role="option"
      tabIndex={-1}
      aria-selected={active}
      className={`palette-row ${active ? "is-active" : ""}`}
      onPointerMove={active ? undefined : onPoint}
      onClick={onRun}
    >
      {command.mark ??
        (command.icon ? <Icon name={command.icon} size={15} /> : <span className="palette-no-icon" />)}
      <span className="palette-title">{command.title}</span>
      {command.detail && <span className="palette-detail">{command.detail}</span>}
      {command.shortcut && <ShortcutKeys keys={command.shortcut} />}
    </button>
  );
}
