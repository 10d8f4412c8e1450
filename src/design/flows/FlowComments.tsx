/*
 * Connects the comments panel to a flow session: pin, refresh number and loaded list go to and
 * from `session.comments`, while node labels and selection come from the graph.
 */
import { useSelected } from "../../app/useSelected.ts";
import type { FlowNode } from "../../lib/design/records.ts";
import { CommentsPanel } from "../comments/CommentsPanel.tsx";
import type { FlowSession } from "./session/flowSession.ts";

interface FlowCommentsProps {
  session: FlowSession;
  labelOf(node: FlowNode): string;
}

/** What people say about the flow and its nodes, once it is saved. */
export function FlowComments({ session, labelOf }: FlowCommentsProps) {
  const { comments, graph } = session;
  const { isShown, pin, refresh } = useSelected(comments, (state) => state);
  const { id, graph: shown } = useSelected(session, ({ flow }) => flow);
  // Comments are stored under the flow's id, so a flow without one has no panel.
  if (!isShown || !id) return null;
  const nodeOf = (anchor: string | null) => shown.nodes.find((node) => node.id === anchor);
  return (
    <CommentsPanel
      kind="flows"
      id={id}
      pin={pin}
      onClearPin={comments.clearPin}
      refresh={refresh}
      labelFor={(anchor) => {
        // Undefined for a deleted node, which makes the panel name the thread's place in general
        // words.
        const node = nodeOf(anchor);
        return node && labelOf(node);
      }}
      onFocus={({ anchor }) => {
        // A thread about a deleted node or the whole flow leaves the selection as it is.
        if (nodeOf(anchor)) graph.select(anchor);
      }}
      onLoaded={comments.onLoaded}
    />
  );
}
