/*
 * Lists the memory files for the current workspace root by scope and shows the text of the chosen
 * one. The list is fetched when the panel comes into view, when the root changes and on the
 * button. Each fetched list is a new array, which makes the second effect read the chosen file
 * again, so a refresh renews the text too. In the state, null stands for "not there yet" and is
 * kept apart from an empty list or an empty text.
 */
import { useCallback, useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { OutsideText } from "../../conversation/answer/OutsideText.tsx";
import { formatByteSize } from "../../lib/format/size.ts";
import type { MemoryFileEntry } from "../../lib/orchestratorApi.ts";
import { baseName } from "../../lib/paths.ts";
import { listMemoryFiles, readMemoryFile } from "../../services/orchestrator/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import "./dockMemoryViewer.css";

/**
 * The order here is the order on screen. A file whose scope is missing from this list would not be
 * shown.
 */
const SCOPES: { scope: MemoryFileEntry["scope"]; label: string; hint: string }[] = [
  { scope: "user", label: "User", hint: "Persists across every workspace" },
  { scope: "session", label: "Session", hint: "This workspace, current work" },
  { scope: "repo", label: "Repo", hint: "This workspace" },
];

/** What agents wrote down for later. */
export function DockMemoryViewer({ shown }: { shown: boolean }) {
  const [files, setFiles] = useState<readonly MemoryFileEntry[] | null>(null);
  const [selected, setSelected] = useState<string | null>(null);
  const [content, setContent] = useState<string | null>(null);

  // Asks for the root at the time of the call, so the callback can stay the same for the
  // component's life and still follow a change of root.
  const refresh = useCallback(async () => {
    const listed = await listMemoryFiles(getWorkspaceRoot());
    setFiles(listed);
    // Looks at the selection as it is once the list has arrived, and drops it if that file is
    // gone.
    setSelected((path) => (listed.some((file) => file.path === path) ? path : null));
  }, []);
  useEffect(() => {
    // While hidden, the panel neither fetches nor listens; coming into view fetches afresh.
    if (!shown) return;
    void refresh();
    return onWorkspaceRootChanged(() => void refresh());
  }, [shown, refresh]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list may come with new texts
  useEffect(() => {
    if (!selected) return;
    // An answer that comes after another file was chosen, or after a newer list, is dropped and
    // can't overwrite the newer text.
    let left = false;
    // A failed read counts as empty text; otherwise "Loading…" would stay.
    const read = readMemoryFile(selected, getWorkspaceRoot()).catch(() => "");
    void read.then((text) => !left && setContent(text));
    return () => {
      left = true;
    };
  }, [selected, files]);

  const select = (path: string) => {
    // A click on the file already chosen changes no state the effect depends on, so nothing would
    // be read and a cleared text would never come back.
    if (path !== selected) setContent(null);
    setSelected(path);
  };
  return (
    <section className="memory" aria-label="Memory">
      <header className="memory-bar">
        <Icon name="book" size={14} />
        <span>Memory</span>
        <Button variant="quiet" icon="refresh" onClick={() => void refresh()}>
          Refresh
        </Button>
      </header>
      {files?.length === 0 ? (
        <EmptyState icon="book" title="No memories yet.">
          The agent saves notes and its plan here as it works.
        </EmptyState>
      ) : (
        <div className="memory-body">
          <nav className="memory-list" aria-label="Memory files">
            {files ? <FileGroups files={files} selected={selected} onSelect={select} /> : <p>Loading…</p>}
          </nav>
          <div className="memory-view selectable">
            <MemoryText path={selected} text={content} />
          </div>
        </div>
      )}
    </section>
  );
}

function MemoryText({ path, text }: { path: string | null; text: string | null }) {
  // Comes before the test of the text, which may still be that of a file no longer in the list.
  if (!path) return <p>Select a memory file to read it.</p>;
  if (text === null) return <p>Loading…</p>;
  return (
    <>
      <p>{path}</p>
      {/\.mdx?$/i.test(path) ? <OutsideText text={text} /> : <pre>{text}</pre>}
    </>
  );
}

interface FileGroupsProps {
  files: readonly MemoryFileEntry[];
  selected: string | null;
  onSelect(path: string): void;
}

function FileGroups({ files, selected, onSelect }: FileGroupsProps) {
  return SCOPES.map(({ scope, label, hint }) => {
    const own = files.filter((file) => file.scope === scope);
    if (own.length === 0) return null;
    return (
      <section key={scope}>
        <h3 data-tip={hint}>{label}</h3>
        {own.map(({ path, size }) => (
          <button
            key={path}
            type="button"
            className={path === selected ? "is-active" : ""}
            data-tip={path}
            onClick={() => onSelect(path)}
          >
            <span>{baseName(path)}</span>
            <small>{formatByteSize(size)}</small>
          </button>
        ))}
      </section>
    );
  });
}
