/*
 * Shows a settings row that unfolds into a form for a new MCP server and writes what is entered to
 * the configuration. Submitting parses the definition, settles the name, refuses one the project
 * already has, then saves, switches the server on and lets the parent reload. The typed text lives
 * in a place outside the component, so Cancel folds the form without losing it.
 */
import { useState } from "react";
import {
  loadMergedMcpConfig,
  PROJECT_MCP_CONFIG,
  parseMcpServerDef,
  saveMcpServer,
  setMcpServerEnabled,
} from "../../services/mcp/index.ts";
import { createPlace } from "../../services/places.ts";
import { Button } from "../controls/Button.tsx";
import { SettingsRow } from "../controls/SettingsRows.tsx";
import { TextArea, TextField } from "../controls/TextField.tsx";
import { useAction } from "../useAction.ts";
import { usePlace } from "../usePlace.ts";
import "./addServerForm.css";

const EXAMPLE = JSON.stringify(
  { command: "npx", args: ["-y", "@modelcontextprotocol/server-filesystem", "."] },
  null,
  2,
);

const START = { name: "", definition: EXAMPLE };
/** Not among the drafts, which are stored: a definition may hold a key. */
const begun = createPlace(START);

interface AddServerFormProps {
  root: string;
  onAdded(): Promise<void>;
}

export function AddServerForm({ root, onAdded }: AddServerFormProps) {
  const [isOpen, setOpen] = useState(false);
  const [{ name, definition }, setForm] = usePlace(begun);
  // Merges into what the place holds now, not into the values of this render: add calls it after
  // several awaits, and text typed in the meantime would otherwise be overwritten.
  const change = (fields: Partial<typeof START>) => setForm({ ...begun.get(), ...fields });
  const { busy: isBusy, error: problem, run } = useAction();
  const add = async () => {
    await run(async () => {
      const { name: written = "", def } = parseMcpServerDef(definition);
      // The name field wins over a name found in the definition: "  files " in the field gives
      // "files", and a field of mere spaces falls back to the written one.
      const chosen = name.trim() || written;
      if (!chosen) throw new Error("name is required");
      // Only a name from the project's own configuration is refused. One that comes from another
      // source may be used again here.
      if ((await loadMergedMcpConfig(root)).sources[chosen] === "project")
        throw new Error(`There is a server “${chosen}” already. Edit that one, or choose another name.`);
      await saveMcpServer(chosen, def);
      // Only this one: others that came with the folder wait for a word of their own.
      await setMcpServerEnabled(chosen, true, root, def);
      // Reached only when saving and switching on have both succeeded: after a failure the form
      // stays open with its text. The definition is kept for the next time, just the name is
      // emptied.
      change({ name: "" });
      setOpen(false);
      await onAdded();
    });
  };
  return (
    <SettingsRow
      stacked={isOpen}
      label="Add server"
      description={
        <>
          Saved in <code>{PROJECT_MCP_CONFIG}</code>. Configured servers run; each tool call is confirmed
          separately.
        </>
      }
    >
      {isOpen ? (
        <form
          className="mcp-add"
          onSubmit={(event) => {
            event.preventDefault();
            void add();
          }}
        >
          <TextField
            autoFocus
            aria-label="Server name"
            placeholder="server name"
            value={name}
            onChange={(event) => change({ name: event.target.value })}
          />
          <TextArea
            aria-label="Definition"
            rows={6}
            spellCheck={false}
            value={definition}
            error={problem}
            onChange={(event) => change({ definition: event.target.value })}
          />
          <div className="mcp-add-foot">
            <Button onClick={() => setOpen(false)}>Cancel</Button>
            <Button type="submit" variant="primary" busy={isBusy}>
              Add MCP server
            </Button>
          </div>
        </form>
      ) : (
        <Button icon="plus" onClick={() => setOpen(true)}>
          Add…
        </Button>
      )}
    </SettingsRow>
  );
}
