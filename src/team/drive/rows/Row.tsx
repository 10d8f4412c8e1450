/*
 * Gives folders, documents and files the same row: a name button, a hint and a place for actions.
 * The kinds of row pass their own buttons as children, mostly built with `Action`, and take the
 * handlers in `RowActions` from the list above them.
 */
import type { ReactNode } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../../app/icons/Icon.tsx";
import { useMark } from "../../../app/suite/useMark.ts";
import type { CloudQuery } from "../../../app/useCloudQuery.ts";
import type { DriveFile, ShareTarget } from "../client.ts";

/**
 * Each kind of row gets the whole set and picks what it needs. `act` is that of the parent's
 * query, so what a row changes runs through the list it stands in.
 */
export interface RowActions {
  act: CloudQuery<unknown>["act"];
  onOpenFolder(id: string): void;
  onOpenDoc(id: string): void;
  onShare(target: ShareTarget): void;
  onNewVersion(file: DriveFile): void;
}

interface RowProps {
  id: string;
  icon: IconName;
  name: string;
  hint: string;
  /** Absent while it can't be opened. */
  onOpen?: (() => void) | undefined;
  children: ReactNode;
}

/**
 * The mark's props are spread onto the outer element under the row's `id`, which for files is the
 * file's `id` and not its `doc_id`.
 */
export const Row = ({ id, icon, name, hint, onOpen, children }: RowProps) => (
  <div {...useMark<HTMLDivElement>(id)} className="drive-row">
    <button type="button" className="drive-name" disabled={!onOpen} onClick={onOpen}>
      <Icon name={icon} size={15} />
      <span>{name}</span>
    </button>
    <small>{hint}</small>
    <span className="drive-actions">{children}</span>
  </div>
);

/**
 * `onClick` may return anything, so plain and async handlers both fit; the result is dropped and
 * the button doesn't wait for it.
 */
export const Action = ({ name, onClick, tip }: { name: string; onClick(): unknown; tip?: string }) => (
  <Button variant="quiet" data-tip={tip} onClick={() => void onClick()}>
    {name}
  </Button>
);
