/*
 * Shows one of three screens: what is installed, the marketplace, or the editor of a single MCP
 * server. The screen is local state, changed by clicks and by a marketplace filter that other
 * parts of the app can set. The servers come from one hook and the remaining customizations from
 * another, which loads both anew when the workspace changes. All screens share that data, so a
 * change made in the editor shows in the list as well.
 */
import { useCallback, useEffect, useState } from "react";
import { Button } from "../app/controls/Button.tsx";
import { type McpServers, useMcpServers } from "../app/mcp/useMcpServers.ts";
import { useLatest } from "../app/popup/dismiss.ts";
import { BackButton } from "../app/suite/BackButton.tsx";
import { SuiteHeader } from "../app/suite/SuiteHeader.tsx";
import { useStored } from "../app/useStored.ts";
import { lookUponChanges } from "../services/workspace/index.ts";
import { InstalledList } from "./installed/InstalledList.tsx";
import { type CustomizationItem, listCustomizations } from "./installed/listCustomizations.ts";
import { listUnusedFiles, type UnusedFiles } from "./installed/unusedFiles.ts";
import { MarketplaceView } from "./marketplace/MarketplaceView.tsx";
import { forgetMarketplaceQuery, getMarketplaceFilter, onMarketplaceFilter } from "./openConnect.ts";
import { McpServerEditor } from "./server/McpServerEditor.tsx";

/**
 * A server is held by name and not as an object, so that each render looks up its current
 * configuration.
 */
type Screen = { name: "installed" | "marketplace" } | { name: "server"; server: string };

interface ConnectPageProps {
  /** Opens a file of the folder in the editor. */
  onOpenFile(path: string): void;
}

/** Everything that gives agents more to work with: what is installed, and what can be. */
export function ConnectPage({ onOpenFile }: ConnectPageProps) {
  const [screen, setScreen] = useState<Screen>({ name: "installed" });
  const filter = useStored(onMarketplaceFilter, getMarketplaceFilter);
  useEffect(() => {
    // An empty query counts as well; only undefined leaves the screen as it is. Since the effect
    // depends on the filter, going back to the installed list isn't undone until a new filter
    // arrives.
    if (filter.query !== undefined) setScreen({ name: "marketplace" });
  }, [filter]);
  // The function is returned as the cleanup, so the query is forgotten when the page goes and not
  // when it appears. Otherwise the next visit would land in the marketplace again.
  useEffect(() => forgetMarketplaceQuery, []);
  const mcp = useMcpServers();
  const { items, unused } = useCustomizations(mcp);
  const showInstalled = () => setScreen({ name: "installed" });
  const browse = () => setScreen({ name: "marketplace" });
  // False on the other screens, and undefined while the servers are loading or when none has this
  // name. The message about a missing server therefore also checks that the servers are there.
  const server = screen.name === "server" && mcp.servers?.find(({ name }) => name === screen.server);
  return (
    <div className="connect suite-frame is-column">
      {screen.name === "installed" && (
        <>
          <SuiteHeader
            title="Connect"
            summary="Tools your agents can use: MCP servers, skills, subagents, rules and hooks."
          >
            <Button
              variant="primary"
              data-tip="Browse and install servers, skills and plugins"
              onClick={browse}
            >
              Browse marketplace →
            </Button>
          </SuiteHeader>
          <InstalledList
            mcp={mcp}
            items={items}
            unused={unused}
            onOpenServer={(name) => setScreen({ name: "server", server: name })}
            onOpenFile={onOpenFile}
            onBrowse={browse}
          />
        </>
      )}
      {screen.name === "marketplace" && (
        <>
          <BackButton to="Installed" onClick={showInstalled} />
          <SuiteHeader title="Marketplace" />
          <MarketplaceView key={`${filter.kind} ${filter.query}`} filter={filter} mcp={mcp} />
        </>
      )}
      {screen.name === "server" && (
        <>
          <BackButton to="Customizations" onClick={showInstalled} />
          {server ? (
            <McpServerEditor
              key={`${mcp.root} ${server.name}`}
              server={server}
              root={mcp.root}
              onBack={showInstalled}
              onChanged={mcp.load}
            />
          ) : (
            mcp.servers && <p>This server is no longer in the configuration.</p>
          )}
        </>
      )}
    </div>
  );
}

function useCustomizations(mcp: McpServers) {
  const { root } = mcp;
  // Held in a ref so that a new mcp.load on a later render doesn't end the subscription below and
  // start it again.
  const loadServers = useLatest(mcp.load);
  // Null means not loaded yet, which an empty list couldn't tell apart from nothing installed.
  const [items, setItems] = useState<CustomizationItem[] | null>(null);
  const [unused, setUnused] = useState<UnusedFiles[]>([]);
  // Changes only with the root, and so makes the effect below load again for another folder. Each
  // list is set as soon as it arrives, without waiting for the other.
  const load = useCallback(
    () => Promise.all([listCustomizations(root).then(setItems), listUnusedFiles(root).then(setUnused)]),
    [root],
  );
  useEffect(() => {
    void load();
    // Returned as the effect's cleanup, so watching ends with the page or with a change of root.
    // The servers are loaded here only on later changes, not at the start.
    return lookUponChanges(() => Promise.all([load(), loadServers.current()]));
  }, [load, loadServers]);
  return { items, unused };
}
