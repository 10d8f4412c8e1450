/*
 * Exports the open board in the format picked from a menu. The content comes from the document in
 * the editor, so edits that aren't stored yet are included, while the size comes from the record.
 * Success, partial failure and failure all end in the session's notices.
 */
import { Dropdown } from "../../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../../app/controls/options.ts";
import { messageOf } from "../../../../lib/messageOf.ts";
import { EXPORT_FORMATS, type ExportFormat, exportBoard } from "../../export/exportBoard.ts";
import { useBoardSession } from "../SessionContext.ts";

const FORMATS = EXPORT_FORMATS.map((format) => [format, format.toUpperCase()] as const);

/** Saves the board as the user sees it now. */
export function ExportMenu() {
  const { document, record, pictures, notices } = useBoardSession();
  const save = async (format: ExportFormat) => {
    const content = document.content();
    const { width, height, title } = record.get();
    // A name of nothing but spaces falls back to the one in the record.
    const board = { ...content, width, height, title: content.title.trim() || title };
    try {
      const failures = await exportBoard(board, pictures.get().urls, format);
      // Counts the pictures that are missing: 0 becomes "" and clears an earlier error, 2 gives
      // the warning although the export went through.
      const error = failures && `${failures} image layer(s) could not be fetched and were left blank.`;
      notices.set({ error: error || "" });
    } catch (reason) {
      notices.set({ error: `Export failed: ${messageOf(reason)}` });
    }
  };
  return (
    <Dropdown
      label="Export"
      placeholder="Export"
      value=""
      groups={toOptions(FORMATS)}
      onChange={(format) => void save(format as ExportFormat)}
    />
  );
}
