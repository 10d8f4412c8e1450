/*
 * Shows one configured MCP server with its switch, connection, secrets and tools, and lets the
 * user edit its definition as JSON. Work on the server goes through a runner that gives the busy
 * flag and the error, and the servers are loaded again afterwards. Unsaved text lives outside the
 * components, by folder and server, together with the definition it was begun with. Saving joins
 * that base, the current configuration and the text, so that a change made elsewhere is not
 * overwritten without a question.
 */
import { useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Switch } from "../../app/controls/Switch.tsx";
import { TextArea } from "../../app/controls/TextField.tsx";
import { McpLogo } from "../../app/icons/McpLogo.tsx";
import { removeServer, switchMcpServer } from "../../app/mcp/consent.tsx";
import { McpToolList, toolsOf } from "../../app/mcp/McpToolList.tsx";
import type { McpServer } from "../../app/mcp/useMcpServers.ts";
import { confirmAction } from "../../app/notices/notices.ts";
import { useAction } from "../../app/useAction.ts";
import { useArrival } from "../../app/useArrival.ts";
import { usePlace } from "../../app/usePlace.ts";
import { joinRecords } from "../../lib/joinRecords.ts";
import { mcpSecretNames } from "../../lib/mcp/launch.ts";
import { sameValue } from "../../lib/sameValue.ts";
import {
  getMcpTransport,
  loadMergedMcpConfig,
  MCP_CONFIG_PATHS,
  type McpServerDef,
  mcpErrorText,
  mcpServerStateLabel,
  parseMcpServerDef,
  saveMcpServer,
  setMcpServerEnabled,
  takeOver,
  unusedText,
  validateMcpServerDef,
} from "../../services/mcp/index.ts";
import { createPlace } from "../../services/places.ts";
import { ServerConnection } from "./ServerConnection.tsx";
import { ServerSecrets } from "./ServerSecrets.tsx";
import "./server.css";

interface McpServerEditorProps {
  server: McpServer;
  root: string;
  onBack(): void;
  onChanged(): Promise<void>;
}

const REPLACE = {
  title: "Replace what has changed meanwhile?",
  message: "The definition was changed elsewhere where you have changed it too.",
  confirmLabel: "Replace",
};

const prettyJson = (value: unknown): string => JSON.stringify(value, null, 2);

/** One configured server: its state, sign-in, tools and definition. */
export function McpServerEditor({ server, root, onBack, onChanged }: McpServerEditorProps) {
  const { name, def, source, status } = server;
  const heading = useRef<HTMLHeadingElement>(null);
  useArrival(heading);
  const [areToolsOpen, setToolsOpen] = useState(false);
  const { busy, error, run } = useAction();
  // Loads the servers again after a failure too, since the work may have got partway. The promise
  // settles only once onChanged has, so the action isn't over before the new state is there.
  const attempt = (work: () => Promise<unknown>) => run(() => work().finally(onChanged));
  const remove = () =>
    attempt(async () => {
      // The page is left only if removeServer answers that it was done; otherwise the user stays
      // here.
      if (await removeServer(name, root)) onBack();
    });
  const tools = toolsOf(server);
  const off = def.disabledTools?.length ?? 0;
  // Entries that are false or empty are filtered out when the line is drawn. A failed state is
  // left out here because it has an alert of its own below.
  const facts = [
    getMcpTransport(def),
    status && status.state !== "failed" && mcpServerStateLabel(status),
    MCP_CONFIG_PATHS[source],
    unusedText(def),
  ];
  return (
    <div className="server">
      <div className="server-head">
        <McpLogo id={name} size={34} />
        <div className="server-title">
          <h1 ref={heading} tabIndex={-1}>
            {name}
          </h1>
          <p>{facts.filter(Boolean).join(" · ")}</p>
        </div>
        <Switch
          aria-label={`Enable ${name}`}
          data-tip="Enable / disable"
          checked={status?.state !== "disabled"}
          disabled={busy}
          onChange={(on) => void attempt(() => switchMcpServer(name, on, root))}
        />
      </div>
      <code className="server-endpoint selectable">
        {getMcpTransport(def) === "stdio" ? [def.command, ...(def.args ?? [])].join(" ") : def.url}
      </code>
      {status?.state === "failed" && (
        <p className="server-problem selectable" role="alert">
          {status.error ? mcpErrorText(status.error) : "This server could not be reached."}
        </p>
      )}
      {status?.state === "missing_secret" && (
        <p className="server-warning">A secret this server needs is not set. Enter it below.</p>
      )}
      <ServerConnection server={server} root={root} onChanged={onChanged} />
      {mcpSecretNames(def).length > 0 && (
        <section aria-label="Secrets">
          <h3>Secrets</h3>
          <ServerSecrets def={def} onSaved={() => void onChanged()} />
        </section>
      )}
      {tools.length > 0 && (
        <section aria-label="Tools">
          <Button aria-expanded={areToolsOpen} onClick={() => setToolsOpen(!areToolsOpen)}>
            {areToolsOpen ? "Hide" : "Show"} {tools.length} {tools.length === 1 ? "tool" : "tools"}
            {off > 0 && ` · ${off} off`}
          </Button>
          {areToolsOpen && <McpToolList server={server} tools={tools} onChanged={onChanged} />}
        </section>
      )}
      <DefinitionEditor server={server} root={root} onChanged={onChanged} />
      {error && (
        <p className="server-problem" role="alert">
          {error}
        </p>
      )}
      {source === "project" && (
        <div className="server-actions">
          <Button variant="danger" icon="trash" onClick={() => void remove()}>
            Remove
          </Button>
        </div>
      )}
    </div>
  );
}

/**
 * Both parts are needed to save: without the starting definition, a change made elsewhere could
 * not be told from one the user made.
 */
interface Draft {
  text: string;
  /** The definition that it was begun with. */
  read: McpServerDef;
}
/** By folder and server. Not among the drafts, which are stored: a definition may hold a key. */
const drafts = createPlace<Readonly<Record<string, Draft | undefined>>>({});

/**
 * Shows the draft if there is one, else the stored definition. The first keystroke fixes the
 * current def as the base, and later ones keep it even when the server has been loaded again in
 * between.
 */
function DefinitionEditor({ server, root, onChanged }: Omit<McpServerEditorProps, "onBack">) {
  const { name, def, source, status } = server;
  const [begun, setBegun] = usePlace(drafts);
  // The folder is part of the key, so servers of the same name in two folders have separate
  // drafts.
  const key = `${root} ${name}`;
  const draft = begun[key];
  // Starts from the current drafts and not from those of the last render: save calls this after
  // several waits, when another draft may have changed. Undefined drops the draft.
  const setDraft = (next: Draft | undefined) => setBegun({ ...drafts.get(), [key]: next });
  const { busy: isBusy, error: problem, run, forget } = useAction();
  const [note, setNote] = useState("");
  const stored = prettyJson(def);
  // Compares text, not meaning: other indentation inside the JSON counts as a change, blank lines
  // around it don't. Typing back the stored text makes the draft clean again.
  const isDirty = draft !== undefined && draft.text.trim() !== stored;
  const save = async ({ text, read }: Draft) => {
    setNote("");
    await run(async () => {
      const { def: written } = parseMcpServerDef(text);
      const fault = validateMcpServerDef(written);
      // Thrown before anything is written, so the draft stays as it is and can be corrected.
      if (fault) throw new Error(fault);
      // A tool may have been switched off meanwhile, or the file changed.
      const now = (await loadMergedMcpConfig(root)).mcpServers[name] ?? read;
      // The base tells whose change is whose. If only the file has a new disabledTools and only
      // the text a new url, they don't collide; a url changed differently on both sides does. When
      // the server is gone from the configuration, the base stands in for it.
      const { joined, conflicts } = joinRecords(read, now, written);
      // Declining ends the save with nothing written and the draft kept.
      if (conflicts.length > 0 && !(await confirmAction(REPLACE))) return;
      // From here on this result counts, not the typed text: it is saved, switched on and used as
      // the base of a later draft.
      const next = await takeOver(name, root, joined);
      await saveMcpServer(name, next, root);
      // The service asks about a changed definition anew. This one is the user's own, unless somebody else's joined it.
      const isOwn = sameValue({ ...joined, disabledTools: null }, { ...written, disabledTools: null });
      // disabledTools is evened out on both sides of the comparison, so a tool switched off
      // elsewhere doesn't make the definition somebody else's, but a url that came in from the
      // file does. A server that is off stays off.
      if (isOwn && status?.state !== "disabled") await setMcpServerEnabled(name, true, root, next);
      // The source is still the one from before this save, so a definition from another file is
      // reported as overridden.
      setNote(
        source === "project"
          ? "Saved."
          : `Saved to ${MCP_CONFIG_PATHS.project}, which now overrides ${MCP_CONFIG_PATHS[source]}.`,
      );
      // Comes before the draft is dropped: the text area then falls back to def, which would
      // otherwise still be the old definition for a moment.
      await onChanged();
      // Whoever writes on while it is being saved has begun the next change.
      const later = drafts.get()[key];
      // Text typed meanwhile gets the saved definition as its new base. With the old one, the next
      // save would take the user's own last change for one made elsewhere.
      setDraft(later && later.text !== text ? { text: later.text, read: next } : undefined);
    });
  };
  return (
    <section className="server-definition">
      <TextArea
        label="Definition"
        rows={12}
        spellCheck={false}
        value={draft?.text ?? stored}
        error={problem}
        hint={<span role="status">{note}</span>}
        onChange={({ target }) => setDraft({ text: target.value, read: draft?.read ?? def })}
      />
      <div className="server-actions">
        <Button variant="primary" busy={isBusy} disabled={!isDirty} onClick={() => draft && void save(draft)}>
          {isBusy ? "Saving…" : "Save"}
        </Button>
        {isDirty && (
          <Button
            onClick={() => {
              setDraft(undefined);
              forget();
            }}
          >
            Revert
          </Button>
        )}
      </div>
    </section>
  );
}
