import { type ReactNode, useState } from "react";
import { Button } from "../controls/Button.tsx";
import { Tag } from "../controls/Tag.tsx";
import "./versionHistory.css";

interface VersionHistoryProps<V extends { version: number }> {
  /** Newest first; undefined until they are loaded. */
  versions: readonly V[] | undefined;
  /** "Version 3" is the default. */
  nameOf?(version: V): string;
  /** What the version holds, who saved it and when. */
  children(version: V): ReactNode;
  /** The newest one is what is there now. */
  isFirstCurrent?: boolean;
  /** Without it, the versions can only be looked at. */
  onRestore?(version: V): Promise<unknown>;
  /** Default: "No saved versions yet." */
  emptyText?: string;
}

/** Earlier versions of a record, to look back and to go back. */
export function VersionHistory<V extends { version: number }>(props: VersionHistoryProps<V>) {
  const { versions, nameOf = ({ version }) => `Version ${version}`, isFirstCurrent, onRestore } = props;
  const [restoring, setRestoring] = useState<number | null>(null);
  const restore = async (version: V) => {
    setRestoring(version.version);
    try {
      await onRestore?.(version);
    } finally {
      setRestoring(null);
    }
  };
  if (!versions) return <p className="versions-none">Loading…</p>;
  if (versions.length === 0)
    return <p className="versions-none">{props.emptyText ?? "No saved versions yet."}</p>;
  return (
    <ol className="versions">
      {versions.map((version, index) => (
        <li key={version.version}>
          <div>
            <strong>{nameOf(version)}</strong>
            <div className="versions-text">{props.children(version)}</div>
          </div>
          {isFirstCurrent && index === 0 ? (
            <Tag>current</Tag>
          ) : (
            onRestore && (
              <Button
                aria-label={`Restore ${nameOf(version)}`}
                disabled={restoring !== null}
                onClick={() => void restore(version)}
              >
                {restoring === version.version ? "Restoring…" : "Restore"}
              </Button>
            )
          )}
        </li>
      ))}
    </ol>
  );
}
