import { useEffect, useState } from "react";
import { MenuItem, MenuLabel, MenuLine } from "../../../app/menu/MenuRows.tsx";

/** The configured servers; each leads to where they are managed. */
export function McpServerRows({ load, onChoose }: { load(): Promise<string[]>; onChoose(): void }) {
  const [names, setNames] = useState<string[] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once, when the panel opens
  useEffect(() => {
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
      {names?.map((name) => (
        <MenuItem key={name} label={name} hint="Configured · manage →" onClick={onChoose} />
      ))}
      <MenuLine />
      <MenuItem label="Add a server →" onClick={onChoose} />
    </>
  );
}
