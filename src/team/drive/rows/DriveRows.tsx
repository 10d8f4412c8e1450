/*
 * Turns a listing into one virtual list of folder, document and file rows. The three kinds are
 * first flattened into `rows`, and the virtualizer picks the indexes to draw and their offsets.
 * Which file has its versions open is kept here and not in the row, because a row is unmounted
 * when it scrolls out of reach. A marked file is scrolled to the middle.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { useEffect, useRef, useState } from "react";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { markedPlace } from "../../../app/suite/useMark.ts";
import { usePlace } from "../../../app/usePlace.ts";
import type { DriveListing } from "../client.ts";
import { DocRow } from "./DocRow.tsx";
import { FileRow } from "./FileRow.tsx";
import { FolderRow } from "./FolderRow.tsx";
import type { RowActions } from "./Row.tsx";

interface DriveRowsProps extends RowActions {
  listing: DriveListing;
  emptyText: string;
}

/**
 * A first guess in pixels. Each drawn row is then measured, which is needed because a file with
 * its versions open is taller.
 */
const ROW_HEIGHT = 37;

/** Folders, then documents, then files; only those in sight are drawn. */
export function DriveRows({ listing, emptyText, ...actions }: DriveRowsProps) {
  const scroller = useRef<HTMLDivElement>(null);
  /** The file whose versions are shown. */
  const [opened, setOpened] = useState<string | null>(null);
  // The order here is the order on screen, and the virtualizer's indexes point into this array.
  // Files are keyed by `doc_id`, the same value that `opened` holds, so at most one file is open
  // and toggling it again closes it.
  const rows = [
    ...listing.folders.map((folder) => ({
      key: folder.id,
      content: <FolderRow folder={folder} {...actions} />,
    })),
    ...listing.docs.map((doc) => ({ key: doc.id, content: <DocRow doc={doc} {...actions} /> })),
    ...listing.files.map((file) => ({
      key: file.doc_id,
      content: (
        <FileRow
          file={file}
          isOpen={file.doc_id === opened}
          onToggle={() => setOpened(file.doc_id === opened ? null : file.doc_id)}
          {...actions}
        />
      ),
    })),
  ];
  const virtual = useVirtualizer({
    count: rows.length,
    estimateSize: () => ROW_HEIGHT,
    // Stable keys keep a measured height with its row when the listing changes order. The index is
    // the fallback for a position beyond the end of `rows`.
    getItemKey: (index) => rows[index]?.key ?? index,
    getScrollElement: () => scroller.current,
    overscan: 10,
  });
  const [marked] = usePlace(markedPlace);
  // The mark holds a file's `id` while rows are keyed by `doc_id`, so it is translated first. With
  // no matching file this is undefined, which equals no row's key, and the index below becomes -1.
  const markedRow = listing.files.find(({ id }) => id === marked)?.doc_id;
  const markedIndex = rows.findIndex(({ key }) => key === markedRow);
  // Depends on the index and not on the listing, so a refresh that leaves the marked row in place
  // doesn't pull the list back while somebody scrolls.
  useEffect(() => {
    if (markedIndex >= 0) virtual.scrollToIndex(markedIndex, { align: "center" });
  }, [markedIndex, virtual]);
  // Must stay below the hooks: React needs them called in the same order on each render, also when
  // the list is empty.
  if (rows.length === 0) return <EmptyState icon="folder" title={emptyText} />;
  return (
    <div ref={scroller} className="drive-scroll">
      <ul className="drive-rows" style={{ height: virtual.getTotalSize() }}>
        {virtual.getVirtualItems().map(({ index, key, start }) => (
          <li
            key={key}
            ref={virtual.measureElement}
            data-index={index}
            className="drive-place"
            aria-setsize={rows.length}
            aria-posinset={index + 1}
            style={{ transform: `translateY(${start}px)` }}
          >
            {rows[index]?.content}
          </li>
        ))}
      </ul>
    </div>
  );
}
