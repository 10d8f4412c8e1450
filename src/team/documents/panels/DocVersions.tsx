/*
 * Shows the saved versions of a document and lets those who may write go back to one. The list
 * holds no texts, so choosing a version fetches its text, asks for consent and then hands the text
 * to the parent, which does the writing.
 */
import { IconButton } from "../../../app/controls/Button.tsx";
import { confirmAction } from "../../../app/notices/notices.ts";
import { VersionHistory } from "../../../app/suite/VersionHistory.tsx";
import { formatDateTime } from "../../../lib/format/time.ts";
import { type DocVersion, getDocVersion } from "../client.ts";

interface DocVersionsProps {
  docId: string;
  versions: DocVersion[];
  /** Absent for those who only read. */
  onRestore?(text: string): void;
  onError(error: unknown): void;
  onClose(): void;
}

export function DocVersions({ docId, versions, onRestore, onError, onClose }: DocVersionsProps) {
  // Fetches before it asks, so the user is never asked about a version that can't be loaded. A
  // failure goes to `onError`, and declining leaves the document untouched.
  const restore = async ({ version }: DocVersion) => {
    try {
      const { text } = await getDocVersion(docId, version);
      const title = `Replace the document with version ${version}?`;
      if (await confirmAction({ title, confirmLabel: "Replace" })) onRestore?.(text);
    } catch (error) {
      onError(error);
    }
  };
  return (
    <section className="doc-box" aria-label="Versions">
      <header>
        <strong>Versions</strong>
        <IconButton icon="x" label="Close" onClick={onClose} />
      </header>
      <VersionHistory versions={versions} onRestore={onRestore && restore}>
        {({ note, author, created_at }) =>
          [note, author, formatDateTime(created_at)].filter(Boolean).join(" ")
        }
      </VersionHistory>
    </section>
  );
}
