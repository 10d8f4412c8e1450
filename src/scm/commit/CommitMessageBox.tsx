/*
 * Renders the commit message field with completions for people and issues, and a button that has
 * the message generated. The text belongs to the parent: typing, inserting a completion and
 * generating all report back through the props. Typing or clicking looks at the text before the
 * caret and may open the list, which then takes over the arrow keys, Enter, Tab and Escape. The
 * focus stays in the textarea throughout, and the selected row is announced through
 * aria-activedescendant.
 */
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Spinner } from "../../app/controls/Spinner.tsx";
import { showError } from "../../app/notices/notices.ts";
import { typeOver } from "../../app/typeOver.ts";
import { generateCommitMessage } from "../../services/git/commitMessage.ts";
import { type Completion, completionPlace, createCompletions } from "./completions.ts";

interface CommitMessageBoxProps {
  root: string;
  value: string;
  disabled: boolean;
  placeholder?: string;
  /** Offers to have the message written by a model. Default: true. */
  showGenerate?: boolean;
  onChange(text: string): void;
}
/**
 * A list on display. `start` and `end` bound the part of the text that a chosen item replaces, and
 * `selected` is an index into `items`, which is not empty: without matches the state is null.
 */
interface OpenList {
  items: Completion[];
  selected: number;
  start: number;
  end: number;
}

export function CommitMessageBox(props: CommitMessageBoxProps) {
  const { root, value, disabled, placeholder = "Commit message", showGenerate = true, onChange } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  const [list, setList] = useState<OpenList | null>(null);
  const completions = useMemo(() => createCompletions(root), [root]);
  const listId = useId();
  // Number of the latest lookup. It is a ref because changing it must not render anything.
  const asked = useRef(0);

  const complete = async () => {
    const turn = ++asked.current;
    // Caret and text come from the element, not from `value`: this runs inside the change event,
    // before the parent's new value has been rendered.
    const end = field.current?.selectionStart ?? 0;
    const place = completionPlace(field.current?.value.slice(0, end) ?? "");
    const items = place ? await completions(place) : [];
    // A slower, earlier lookup must not replace the result of a later one, so an answer whose
    // number is out of date is dropped.
    if (turn === asked.current)
      setList(place && items.length > 0 ? { items, selected: 0, start: place.start, end } : null);
  };
  const close = () => {
    // Raising the number also discards a lookup still under way, which would otherwise reopen the
    // list after Escape or blur.
    asked.current++;
    setList(null);
  };
  const insert = (item: Completion | undefined) => {
    if (!list || !item) return;
    // For "Fix #1" with the caret at its end, start is 4 and end is 6: choosing "#12" gives "Fix
    // #12 " followed by whatever stood behind the caret.
    const text = `${value.slice(0, list.start)}${item.insert} `;
    onChange(text + value.slice(list.end));
    close();
    // The caret is set in the next frame, when the new value is in the textarea, and goes behind
    // the inserted word rather than to the end of the text.
    requestAnimationFrame(() => {
      field.current?.focus();
      field.current?.setSelectionRange(text.length, text.length);
    });
  };
  /** The user may have written one themselves, and may be writing elsewhere by now. */
  const replace = (message: string) => {
    const { activeElement } = document;
    // Existing text is replaced through typeOver; onChange serves an empty field, or steps in when
    // typeOver reports no success.
    if (!field.current?.value.trim() || !typeOver(field.current, message)) onChange(message);
    if (activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true });
  };
  const onKey = (event: KeyboardEvent) => {
    if (!list) return;
    const { items, selected } = list;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Wraps at both ends: with 3 items, up from 0 gives (0 - 1 + 3) % 3 = 2, and down from 2 gives
    // 0.
    if (step) setList({ ...list, selected: (selected + step + items.length) % items.length });
    else if (event.key === "Enter" || event.key === "Tab") insert(items[selected]);
    else if (event.key === "Escape") close();
    else return;
    // Reached only for keys the list has used, so Enter breaks no line here and other keys keep
    // their normal effect.
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div className="commit-box">
      <textarea
        ref={field}
        rows={2}
        value={value}
        disabled={disabled}
        placeholder={placeholder}
        aria-label="Commit message"
        aria-autocomplete="list"
        aria-controls={list ? listId : undefined}
        aria-activedescendant={list ? `${listId}-${list.selected}` : undefined}
        onChange={(event) => {
          onChange(event.target.value);
          void complete();
        }}
        onClick={() => void complete()}
        onKeyDown={onKey}
        onBlur={close}
      />
      {showGenerate && <GenerateButton root={root} disabled={disabled} onWritten={replace} />}
      {list && (
        <div id={listId} className="commit-completions" role="listbox" aria-label="Completions">
          {list.items.map(({ insert: key, label, detail }, index) => (
            <CompletionRow
              key={key}
              id={`${listId}-${index}`}
              label={label}
              detail={detail}
              selected={index === list.selected}
              onSelect={() => setList({ ...list, selected: index })}
              onChoose={() => insert(list.items[index])}
            />
          ))}
        </div>
      )}
    </div>
  );
}

interface CompletionRowProps {
  id: string;
  label: string;
  detail: string;
  selected: boolean;
  onSelect(): void;
  onChoose(): void;
}

function CompletionRow({ id, label, detail, selected, onSelect, onChoose }: CompletionRowProps) {
  const row = useRef<HTMLDivElement>(null);
  // The focus never moves to a row, so the browser would not scroll the selected one into view by
  // itself.
  useEffect(() => {
    if (selected) row.current?.scrollIntoView({ block: "nearest" });
  }, [selected]);
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the text field keeps the focus
    <div
      ref={row}
      id={id}
      role="option"
      aria-selected={selected}
      className="menu-row"
      onPointerMove={selected ? undefined : onSelect}
      onPointerDown={(event) => {
        // Choosing on pointer down does not wait for a click: if the textarea lost the focus in
        // between, its blur handler would remove the list first.
        event.preventDefault();
        onChoose();
      }}
    >
      <span className="menu-row-label">{label}</span>
      {detail && <small>{detail.toLowerCase()}</small>}
    </div>
  );
}

interface GenerateButtonProps {
  root: string;
  disabled: boolean;
  onWritten(message: string): void;
}

function GenerateButton({ root, disabled, onWritten }: GenerateButtonProps) {
  const [writing, setWriting] = useState(false);
  // While this runs the spinner stands in place of the button, so no second request can be
  // started. An empty answer leaves the text alone, and `finally` brings the button back after an
  // error too.
  const generate = async () => {
    setWriting(true);
    try {
      const message = await generateCommitMessage(root);
      if (message) onWritten(message);
    } catch (error) {
      showError(error);
    } finally {
      setWriting(false);
    }
  };
  if (writing) return <Spinner size={14} label="Writing the commit message…" />;
  return (
    <IconButton
      icon="sparkles"
      size={14}
      label="Generate commit message from staged changes (AI)"
      disabled={disabled}
      onPointerDown={(event) => event.preventDefault()}
      onClick={() => void generate()}
    />
  );
}
