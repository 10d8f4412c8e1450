/*
 * Lists the documents in a knowledge stack and lets those who may edit it add files, folders,
 * pasted text and web pages, or remove what is there. Every change goes through one `run`, which
 * tells its progress, then its outcome or error, and reloads both this list and the library, whose
 * rows show the number of documents. While a change runs, the controls that would start another
 * are disabled.
 */
import { type FormEvent, useRef, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { Spinner } from "../../../app/controls/Spinner.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { loadLibrary } from "../state/useChat.ts";
import { addFiles, addPage, addText, usableFiles } from "./addDocuments.ts";
import { type LibraryItem, listStackDocuments, removeStackDocument, type StackDocument } from "./client.ts";

export function StackDocuments({ stack }: { stack: LibraryItem }) {
  const { documents, problem, progress, outcome, run } = useDocuments(stack.id);
  return (
    <div className="chat-docs">
      {documents?.length === 0 && <p className="chat-hint">No documents yet.</p>}
      {!documents && !problem && <p className="chat-hint">Loading…</p>}
      <ul>
        {documents?.map(({ key, title, url, chunks }) => (
          <li key={key} className="chat-doc">
            <Icon name={url ? "globe" : "book"} size={13} />
            <span className="chat-doc-title" data-tip={url || title}>
              {title}
            </span>
            <span className="chat-doc-parts">
              {chunks} {chunks === 1 ? "part" : "parts"}
            </span>
            {stack.can_edit && (
              <IconButton
                icon="x"
                size={13}
                label={`Remove ${title}`}
                tip="Remove from this stack"
                disabled={progress !== null}
                onClick={() => void run("Removing…", () => removeStackDocument(stack.id, key).then(() => ""))}
              />
            )}
          </li>
        ))}
      </ul>
      {stack.can_edit && (
        <AddDocuments stack={stack.id} documents={documents ?? []} busy={progress !== null} run={run} />
      )}
      <p role="status" className="chat-docs-status">
        {progress && <Spinner size={12} />}
        {progress ?? outcome}
      </p>
      {problem && (
        <p role="alert" className="chat-message-error">
          {problem}
        </p>
      )}
    </div>
  );
}

/** Does something with the stack while it says so; `work` answers what to tell afterwards. */
type Run = (progress: string, work: () => Promise<string>) => Promise<boolean>;

/**
 * Holds the list and the state of the change under way, so that removing and the three ways of
 * adding report in the same place.
 */
function useDocuments(stack: string) {
  // The stack's id is part of the key, so each stack has its own list.
  const list = useCloudQuery(["stack-documents", stack], () => listStackDocuments(stack));
  const [outcome, setOutcome] = useState("");
  const { doing: progress, error, run: attempt } = useAction();
  const run: Run = (text, work) =>
    attempt(async () => {
      // The status line shows the outcome whenever nothing is in progress. Without this, a failed
      // change would bring back the success text of the one before.
      setOutcome("");
      try {
        // If `work` fails, this is never set and the status stays empty. Removing answers an empty
        // text, so it says nothing afterwards.
        setOutcome(await work());
      } finally {
        // The files before one that failed are there.
        await Promise.all([list.reload(), loadLibrary()]);
      }
    }, text);
  // An error of the last action goes before one of the list. `documents` is null until there is
  // data, which tells "Loading…" apart from an empty stack.
  return { documents: list.data ?? null, progress, problem: error ?? list.error, outcome, run };
}

interface AddProps {
  stack: string;
  documents: readonly StackDocument[];
  /**
   * True during any change to this stack, not just one begun here.
   */
  busy: boolean;
  run: Run;
}

function AddDocuments({ stack, documents, busy, run }: AddProps) {
  const [isPasting, setPasting] = useState(false);
  // Serves files and folders alike. The count in the progress text is of usable files: of five
  // chosen with three usable, it says "Adding 3 files…".
  const add = (chosen: File[]) => {
    const files = usableFiles(chosen);
    void run(`Adding ${files.length} ${files.length === 1 ? "file" : "files"}…`, async () => {
      // Thrown inside the work and not checked before it, so the message takes the same way to the
      // user as a failed upload.
      if (files.length === 0)
        throw new Error("Nothing to add: choose PDFs or text files (txt, md, csv, json, html) up to 20 MB.");
      // The present documents go along with the files; the text it answers becomes the outcome.
      return addFiles(stack, files, documents);
    });
  };
  return (
    <>
      <div className="chat-docs-add">
        <FileButton label="Files" busy={busy} onChoose={add} />
        <FileButton
          label="Folder"
          tip="Add every PDF and text file in a folder. Adding the same folder again updates changed files."
          folder
          busy={busy}
          onChoose={add}
        />
        <Button disabled={busy} aria-expanded={isPasting} onClick={() => setPasting(!isPasting)}>
          Paste text
        </Button>
      </div>
      {isPasting && <PasteForm stack={stack} busy={busy} run={run} onClose={() => setPasting(false)} />}
      <PageForm stack={stack} busy={busy} run={run} />
    </>
  );
}

interface FileButtonProps {
  label: string;
  tip?: string;
  /**
   * Picks a whole folder in place of single files. No `accept` is set then, so `usableFiles` alone
   * sorts out what doesn't fit.
   */
  folder?: boolean;
  busy: boolean;
  onChoose(files: File[]): void;
}

function FileButton({ label, tip, folder, busy, onChoose }: FileButtonProps) {
  // The real file input is hidden; the button opens its dialog through this ref.
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button disabled={busy} data-tip={tip} onClick={() => input.current?.click()}>
        {label}
      </Button>
      <input
        ref={input}
        type="file"
        aria-label={label}
        hidden
        multiple
        {...(folder ? { webkitdirectory: "" } : { accept: ".pdf,.txt,.md,.markdown,.csv,.json,.html,.htm" })}
        onChange={({ target }) => {
          // Copied into an array first, because clearing the value below also empties the input's
          // own list.
          const files = [...(target.files ?? [])];
          // The same files can be chosen again.
          target.value = "";
          // An empty choice starts nothing, so no error appears for it.
          if (files.length > 0) onChoose(files);
        }}
      />
    </>
  );
}

type FormProps = Omit<AddProps, "documents" | "fail">;

/**
 * Title and text are drafts named by the stack, so what is begun for one stack doesn't turn up in
 * another.
 */
function PasteForm({ stack, busy, run, onClose }: FormProps & { onClose(): void }) {
  const [title, setTitle] = useDraft(`title of a text for ${stack}`, "");
  const [text, setText, sendOnce] = useDraft(`text for ${stack}`, "");
  // Used by Cancel and after success, and drops both drafts. The "Paste text" button only hides
  // the form and leaves them.
  const end = () => {
    setTitle("");
    setText("");
    onClose();
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // `run` answers false for a failure; the form then stays open with its text for another try.
    if (await run("Adding…", () => sendOnce(() => addText(stack, title, text)))) end();
  };
  return (
    <form className="chat-docs-paste" onSubmit={(event) => void submit(event)}>
      <TextField label="Title" autoFocus value={title} onChange={({ target }) => setTitle(target.value)} />
      <TextArea label="Paste text" rows={5} value={text} onChange={({ target }) => setText(target.value)} />
      <div className="chat-edit-foot">
        <Button onClick={end}>Cancel</Button>
        <Button type="submit" variant="primary" disabled={busy || !title.trim() || !text.trim()}>
          Add
        </Button>
      </div>
    </form>
  );
}

/**
 * Unlike the paste form this one is always there for those who may edit, so success has only the
 * address to clear.
 */
function PageForm({ stack, busy, run }: FormProps) {
  const [address, setAddress] = useDraft(`page for ${stack}`, "");
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Emptied only after the page was added. A failed address stays in the field to be corrected.
    if (await run("Reading the page…", () => addPage(stack, address))) setAddress("");
  };
  return (
    <form className="chat-docs-page" onSubmit={(event) => void submit(event)}>
      <TextField
        inputMode="url"
        aria-label="Web address"
        placeholder="https://… add a web page"
        value={address}
        onChange={({ target }) => setAddress(target.value)}
      />
      <Button type="submit" disabled={busy || !address.trim()}>
        Add page
      </Button>
    </form>
  );
}
