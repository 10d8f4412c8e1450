/*
 * Holds the commands for a whole flow: start, open, rename, switch view, tidy, comment, share,
 * save, delete and run. It keeps no copy of the flow; it draws the session's state and calls the
 * session's methods, whose changes come back through that state. The list of saved flows has a
 * fixed empty value, so it works as a menu of commands and doesn't show which flow is open.
 */
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { TextField } from "../../app/controls/TextField.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import { LivePresence } from "../../app/suite/LivePresence.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useAction } from "../../app/useAction.ts";
import { useSelected } from "../../app/useSelected.ts";
import { tidyFlowLayout } from "../../lib/design/flowGraph/order.ts";
import { CommentsButton } from "../comments/CommentsButton.tsx";
import { PEER_LIGHTNESS } from "./canvas/PeerPointers.tsx";
import { MAX_NAME } from "./session/flowFormat.ts";
import type { FlowSession } from "./session/flowSession.ts";

/** All that concerns the flow as a whole. */
export function FlowToolbar({ session }: { session: FlowSession }) {
  // The toolbar needs nearly all of the state, so it selects the whole and follows each change of
  // it.
  const { flow, saved, view, live, isRunning } = useSelected(session, (state) => state);
  // Both save buttons share this action: while either save runs, Save shows as busy and Save as
  // app is disabled, so that the two can't be started side by side.
  const saving = useAction();
  // A flow that doesn't say whose it is counts as the user's own. Sharing is then open to them,
  // while deleting also needs an id, which an unsaved flow lacks.
  const { id, name, graph, visibility, is_own = true } = flow;
  // Without nodes there is nothing to line up or run. Tidy is also off in the app view, where the
  // canvas isn't drawn.
  const isEmpty = graph.nodes.length === 0;
  return (
    <div className="suite-bar">
      <Button icon="plus" onClick={session.start}>
        New
      </Button>
      <Dropdown
        className="is-framed"
        label="Open a saved flow"
        value=""
        placeholder={saved.length > 0 ? "Open a saved flow…" : "No saved flows yet"}
        disabled={saved.length === 0}
        groups={toOptions(saved.map((one) => [one.id, one.is_app ? `${one.name} (app)` : one.name]))}
        onChange={(chosen) => session.openSaved(chosen)}
      />
      <TextField
        aria-label="Flow name"
        maxLength={MAX_NAME}
        value={name}
        onChange={({ target }) => session.rename(target.value)}
      />
      <SuiteTabs
        label="View"
        tabs={[
          ["edit", "Canvas"],
          ["app", "App"],
        ]}
        value={view}
        onChange={session.setView}
      />
      <Button
        data-tip="Line nodes up left to right"
        disabled={view === "app" || isEmpty}
        onClick={() => session.graph.edit(tidyFlowLayout)}
      >
        Tidy
      </Button>
      {live.isShared && <LivePresence what="flow" lightness={PEER_LIGHTNESS} {...live} />}
      {id && <CommentsButton comments={session.comments} />}
      <div className="suite-bar flow-bar-end">
        <CheckField checked={visibility === "workspace"} disabled={!is_own} onChange={session.setShared}>
          Share with workspace
        </CheckField>
        <Button busy={saving.busy} onClick={() => saving.run(() => session.save())}>
          Save
        </Button>
        <Button
          data-tip="Anyone you share it with runs it from a simple form"
          disabled={saving.busy}
          onClick={() => saving.run(() => session.save(true))}
        >
          Save as app
        </Button>
        {id && is_own && (
          <IconButton
            icon="trash"
            label="Delete flow"
            onClick={async () => {
              // The flow is removed only after a yes; any other answer leaves it untouched.
              const question = { title: "Delete this flow?", confirmLabel: "Delete", danger: true };
              if (await confirmAction(question)) await session.remove();
            }}
          />
        )}
        <Button variant="primary" icon="play" busy={isRunning} disabled={isEmpty} onClick={session.run}>
          {isRunning ? "Running…" : "Run flow"}
        </Button>
      </div>
    </div>
  );
}
