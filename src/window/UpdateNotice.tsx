/*
 * Shows the progress of an update as a pill or a toast, both drawn from one `UpdateNotice`.
 * `useUpdateNotice` holds the latest notice, and only the status "downloaded" offers the button
 * that requests the install.
 */
import { useEffect, useState } from "react";
import { Button, IconButton } from "../app/controls/Button.tsx";
import { followUpdateNotice, requestUpdateInstall, type UpdateNotice } from "../services/updates.ts";
import "./updateNotice.css";

/** The update to show, and how to put it away until there is news. */
export function useUpdateNotice(): [notice: UpdateNotice | null, dismiss: () => void] {
  const [notice, setNotice] = useState<UpdateNotice | null>(null);
  useEffect(() => followUpdateNotice(setNotice), []);
  // Dismissing clears just the local copy. The subscription stays, so the next notice brings the
  // display back.
  return [notice, () => setNotice(null)];
}

/**
 * Leaves out empty parts, so an empty version gives "Restart to update" without a trailing space.
 */
const words = (...parts: string[]) => parts.filter(Boolean).join(" ");

/** At the bottom of the sidebar. */
export function UpdatePill({ notice: { status, version, percent } }: { notice: UpdateNotice }) {
  // Every other status, "available" included, is drawn as the disabled progress button further
  // down.
  if (status === "downloaded")
    return (
      <Button
        variant="primary"
        className="update-pill"
        data-tip={`Update ${version} ready — restart to install`}
        onClick={() => void requestUpdateInstall()}
      >
        {words("Restart to update", version)}
      </Button>
    );
  return (
    <Button
      disabled
      className="update-pill"
      data-tip={`${words("Downloading update", version)}… ${percent}%`}
    >
      Updating… {percent}%
    </Button>
  );
}

/**
 * Typed as a full record, so a new status does not compile until it has a text.
 */
const TOAST_TEXT: Record<UpdateNotice["status"], (notice: UpdateNotice) => string> = {
  available: ({ version }) => `Downloading update ${version}…`,
  downloading: ({ percent }) => `Downloading update… ${percent}%`,
  downloaded: ({ version }) => `Update ${version} ready`,
};

/**
 * Holds no state of its own: the toast stays until the owner reacts to `onDismiss`.
 */
export function UpdateToast({ notice, onDismiss }: { notice: UpdateNotice; onDismiss(): void }) {
  return (
    <div className="update-toast" role="status">
      <span>{TOAST_TEXT[notice.status](notice)}</span>
      {notice.status === "downloaded" && (
        <Button variant="primary" onClick={() => void requestUpdateInstall()}>
          Restart
        </Button>
      )}
      <IconButton icon="x" size={13} label="Dismiss" onClick={onDismiss} />
    </div>
  );
}
