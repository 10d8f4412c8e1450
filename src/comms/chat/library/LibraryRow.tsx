/*
 * Shows one library item as a row that opens to its content: the documents of a stack, or the text
 * of a persona or prompt. Whether it is open is decided by the drawer, which also receives errors.
 * Deleting is done here, after a question to the user, and ends with a reload of the library that
 * takes the row away.
 */
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { confirmAction } from "../../../app/notices/notices.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { loadLibrary } from "../state/useChat.ts";
import { deleteLibraryItem, type LibraryItem } from "./client.ts";
import { StackDocuments } from "./StackDocuments.tsx";

interface Props {
  item: LibraryItem;
  isOpen: boolean;
  onToggle(): void;
  /**
   * Undefined hides the button. The drawer passes it only for personas, and only while a chat is
   * chosen.
   */
  onUse: (() => void) | undefined;
  onEdit(): void;
  onError(message: string | null): void;
}

export function LibraryRow({ item, isOpen, onToggle, onUse, onEdit, onError }: Props) {
  const { id, kind, name, body } = item;
  const remove = async () => {
    const yes = await confirmAction({
      title: `Delete “${name}”?`,
      message: kind === "stack" && "This removes the stack and every document in it.",
      confirmLabel: "Delete",
      danger: true,
    });
    // Declining leaves everything as it was, an earlier error message included.
    if (!yes) return;
    onError(null);
    // Success reloads the library; failure skips the reload and reports its message to the drawer.
    await deleteLibraryItem(id).then(loadLibrary, (error: unknown) => onError(messageOf(error)));
  };
  return (
    <li className="chat-item">
      <div className="chat-item-row">
        <button type="button" className="chat-item-name" aria-expanded={isOpen} onClick={onToggle}>
          <strong>{name}</strong>
          <span>{describe(item)}</span>
        </button>
        {onUse && (
          <Button variant="quiet" onClick={onUse}>
            Use
          </Button>
        )}
        {item.can_edit && (
          <>
            <IconButton icon="pencil" size={13} label={`Edit ${name}`} tip="Edit" onClick={onEdit} />
            <IconButton
              icon="trash"
              size={13}
              label={`Delete ${name}`}
              tip="Delete"
              onClick={() => void remove()}
            />
          </>
        )}
      </div>
      {isOpen && (kind === "stack" ? <StackDocuments stack={item} /> : <pre>{body}</pre>)}
    </li>
  );
}

/**
 * One line under the name. A stack tells its count, as in "1 document" or "0 documents". Others
 * list their variables, as in "{{document}} {{audience}}"; with none, the joined text is empty and
 * the first 80 characters of the body stand in.
 */
function describe({ kind, body, documents = 0, variables = [], shared, mine }: LibraryItem): string {
  const about =
    kind === "stack"
      ? `${documents} ${documents === 1 ? "document" : "documents"}`
      : variables.map((name) => `{{${name}}}`).join(" ") || body.slice(0, 80);
  // The marks add up: a teammate's shared stack of three reads "3 documents · shared · from a
  // teammate".
  return `${about}${shared ? " · shared" : ""}${mine ? "" : " · from a teammate"}`;
}
