/*
 * Loads the server names once when mounted and lists them, as links to their management where
 * `onChoose` is given and as plain labels otherwise.
 */
import { useEffect, useState } from "react";
import { MenuItem, MenuLabel, MenuLine } from "../../../app/menu/MenuRows.tsx";

interface Props {
  /**
   * Expected to resolve even when reading fails, as with an empty list; after a rejection the rows
   * would stay at the loading label.
   */
  load(): Promise<string[]>;
  /** Leads to where servers are managed. */
  onChoose?(): void;
}

/** The configured servers. */
export function McpServerRows({ load, onChoose }: Props) {
  // Null while loading; an empty list means that there are no servers.
  const [names, setNames] = useState<string[] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once, when the panel opens
  useEffect(() => {
    // The panel may close before the names arrive; they are then ignored.
    let isOpen = true;
    void load().then((loaded) => {
      if (isOpen) setNames(loaded);
    });
    return () => {
      isOpen = false;
    };
  }, []);
  return (
    <>
      {names === null && <MenuLabel>Loading…</MenuLabel>}
      {names?.length === 0 && <MenuLabel>No MCP servers configured</MenuLabel>}
      {names?.map((name) =>
        onChoose ? (
          <MenuItem
            key={name}
            label={name}
            hint="Configured · manage →"
            tip="Manage in Connect"
            onClick={onChoose}
          />
        ) : (
          <MenuLabel key={name}>{name}</MenuLabel>
        ),
      )}
      {onChoose && (
        <>
          <MenuLine />
          <MenuItem label="Add a server →" onClick={onChoose} />
        </>
      )}
    </>
  );
}
