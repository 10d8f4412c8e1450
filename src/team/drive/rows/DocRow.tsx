/*
 * Draws a document as a row in the drive and connects its actions to the handlers from the parent.
 * Opening and sharing are passed up with the document's id, while deletion is asked about and sent
 * from here through `act`. Share and Delete are offered to the owner alone.
 */
import { confirmAction } from "../../../app/notices/notices.ts";
import { formatDate } from "../../../lib/format/time.ts";
import { deleteDoc } from "../../documents/client.ts";
import type { DriveDoc } from "../client.ts";
import { Action, Row, type RowActions } from "./Row.tsx";

export function DocRow({ doc, act, onOpenDoc, onShare }: RowActions & { doc: DriveDoc }) {
  const { id, title, access, updated_at } = doc;
  const remove = async () => {
    const question = `Delete ${title}?`;
    const message = "A document doesn't go to the trash: it is gone for everybody.";
    if (await confirmAction({ title: question, message, confirmLabel: "Delete", danger: true }))
      await act(() => deleteDoc(id));
  };
  // Without a date the separator goes as well, so the hint is plain "Doc" rather than ending in a
  // dot.
  const changed = updated_at ? ` · ${formatDate(updated_at)}` : "";
  return (
    <Row id={id} icon="book" name={title} hint={`Doc${changed}`} onOpen={() => onOpenDoc(id)}>
      {access === "owner" && (
        <>
          <Action name="Share" onClick={() => onShare({ docId: id })} />
          <Action name="Delete" onClick={remove} />
        </>
      )}
    </Row>
  );
}
