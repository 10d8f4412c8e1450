import { useState } from "react";
import {
  PROJECT_MCP_CONFIG,
  parseMcpServerDef,
  saveMcpServer,
  setMcpServerEnabled,
} from "../../services/mcp/index.ts";
import { Button } from "../controls/Button.tsx";
import { SettingsRow } from "../controls/SettingsRows.tsx";
import { TextArea, TextField } from "../controls/TextField.tsx";
import { useAction } from "../useAction.ts";
import "./addServerForm.css";

const EXAMPLE = JSON.stringify(
  { command: "npx", args: ["-y", "@modelcontextprotocol/server-filesystem", "."] },
  null,
  2,
);

interface AddServerFormProps {
  root: string;
  onAdded(): Promise<void>;
}

export function AddServerForm({ root, onAdded }: AddServerFormProps) {
  const [isOpen, setOpen] = useState(false);
  const [name, setName] = useState("");
  const [definition, setDefinition] = useState(EXAMPLE);
  const { busy: isBusy, error: problem, run } = useAction();
  const add = async () => {
    await run(async () => {
      const { name: written = "", def } = parseMcpServerDef(definition);
      const chosen = name.trim() || written;
      if (!chosen) throw new Error("name is required");
      await saveMcpServer(chosen, def);
      // Only this one: others that came with the folder wait for a word of their own.
      await setMcpServerEnabled(chosen, true, root, def);
      setName("");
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
            onChange={(event) => setName(event.target.value)}
          />
          <TextArea
            aria-label="Definition"
            rows={6}
            spellCheck={false}
            value={definition}
            error={problem}
            onChange={(event) => setDefinition(event.target.value)}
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
