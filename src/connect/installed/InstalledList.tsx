/*
 * Shows what agents have in a folder, by kind, with a switch on each row and the files found but
 * not used below. The parent passes in items, servers and unused files; the only state kept here
 * is the chosen tab. Whether an item is on isn't part of those props: rows read it from the stores
 * while they are drawn, and the list subscribes to the stores so that a change draws them again.
 * Servers go another way: their state comes with `mcp`, which is loaded anew after a switch.
 */
import { type ReactNode, useState } from "react";
import { onAgreedContentChanged } from "../../agents/agreedContent.ts";
import {
  isCustomizationEnabled,
  setCustomizationEnabled,
  subscribeCustomizations,
} from "../../agents/customizations.ts";
import { hookSwitch, turnHook } from "../../agents/hooks/hookSwitches.ts";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Switch } from "../../app/controls/Switch.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { McpLogo } from "../../app/icons/McpLogo.tsx";
import { AddServerForm } from "../../app/mcp/AddServerForm.tsx";
import { switchMcpServer } from "../../app/mcp/consent.tsx";
import type { McpServer, McpServers } from "../../app/mcp/useMcpServers.ts";
import { showError } from "../../app/notices/notices.ts";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useAction } from "../../app/useAction.ts";
import { useStored } from "../../app/useStored.ts";
import { getMcpTransport, MCP_CONFIG_PATHS, orgVerdictText, unusedText } from "../../services/mcp/index.ts";
import { canInstall } from "../install/folder.ts";
import { ServerState } from "../server/ServerState.tsx";
import {
  INSTALLED_EMPTY_TEXTS,
  INSTALLED_KIND_FILTERS,
  INSTALLED_KIND_ICONS,
  type InstalledFilter,
} from "./kinds.ts";
import { type CustomizationItem, scopeOf } from "./listCustomizations.ts";
import type { UnusedFiles } from "./unusedFiles.ts";
import "./installedList.css";

interface InstalledListProps {
  mcp: McpServers;
  /** null until they are read. */
  items: CustomizationItem[] | null;
  /**
   * Shown even when the list above them is empty, narrowed to the chosen tab.
   */
  unused: readonly UnusedFiles[];
  onOpenServer(name: string): void;
  onOpenFile(path: string): void;
  onBrowse(): void;
}

/**
 * A new object never equals the one before, so each notice from a store counts as a change though
 * no value is read from it.
 */
const anew = () => ({});
/**
 * The tabs follow the order of the keys in `INSTALLED_KIND_FILTERS`.
 */
const FILTERS = Object.keys(INSTALLED_KIND_FILTERS) as InstalledFilter[];

export function InstalledList(props: InstalledListProps) {
  const { mcp, items, unused, onOpenServer, onOpenFile, onBrowse } = props;
  const [filter, setFilter] = useState<InstalledFilter>("all");
  // Any switch, also one that is set elsewhere, draws the list again.
  useStored(subscribeCustomizations, anew);
  useStored(onAgreedContentChanged, anew);
  // Stays below the hooks, since React needs the same hooks in every render, also while nothing
  // has been read.
  if (!items || !mcp.servers) return null;
  // Counts the full lists, whatever tab is chosen: with 3 items and 2 servers, `all` gives 5 and
  // `mcp` gives 2.
  const count = (kind: InstalledFilter): number => {
    // The check above doesn't carry over into this function for the type checker, hence the
    // fallback to 0.
    const servers = mcp.servers?.length ?? 0;
    if (kind === "mcp") return servers;
    return kind === "all" ? items.length + servers : items.filter((item) => item.kind === kind).length;
  };
  // On the `mcp` tab this is empty, because no item has that kind; servers are kept apart and
  // drawn after the items.
  const shownItems = items.filter(({ kind }) => filter === "all" || filter === kind);
  const shownServers = filter === "all" || filter === "mcp" ? mcp.servers : [];
  return (
    <>
      <SuiteTabs
        label="Kinds"
        value={filter}
        onChange={setFilter}
        tabs={FILTERS.map((kind) => [
          kind,
          <>
            {INSTALLED_KIND_FILTERS[kind]}
            {count(kind) > 0 && <span className="installed-count">{count(kind)}</span>}
          </>,
        ])}
      />
      {mcp.problem && (filter === "all" || filter === "mcp") && (
        <p className="installed-problem">{mcp.problem}</p>
      )}
      {count(filter) > 0 ? (
        <ul className="installed-list">
          {shownItems.map((item) => (
            <ItemRow key={`${item.kind} ${item.id}`} item={item} root={mcp.root} onOpenFile={onOpenFile} />
          ))}
          {shownServers.map((server) => (
            <ServerRow key={server.name} server={server} mcp={mcp} onEdit={() => onOpenServer(server.name)} />
          ))}
        </ul>
      ) : (
        <div className="installed-empty">
          <EmptyState icon={INSTALLED_KIND_ICONS[filter]} title={emptyTitle(filter)}>
            <p>{INSTALLED_EMPTY_TEXTS[filter].replace(/^[^.]*\. /, "")}</p>
            <Button onClick={onBrowse}>Browse marketplace →</Button>
          </EmptyState>
        </div>
      )}
      <UnusedList files={unused.filter(({ kind }) => filter === "all" || filter === kind)} />
      {filter === "mcp" && canInstall(mcp.root) && (
        <div className="settings-card installed-add">
          <AddServerForm root={mcp.root} onAdded={mcp.load} />
        </div>
      )}
    </>
  );
}

/**
 * Gives false for an empty list, which React draws as nothing, so the heading doesn't stand alone.
 */
const UnusedList = ({ files }: { files: readonly UnusedFiles[] }) =>
  files.length > 0 && (
    <section className="installed-unused">
      <h3>Found, not used</h3>
      <ul>
        {files.map(({ path, advice }) => (
          <li key={path}>
            <code>{path}</code> {advice}
          </li>
        ))}
      </ul>
    </section>
  );

/**
 * The first sentence is the title and the rest is the text below it. `No subagents. These live in
 * .tarnwick/agents` gives `No subagents`; the dot of the folder doesn't split, as no space follows
 * it.
 */
const emptyTitle = (filter: InstalledFilter) => INSTALLED_EMPTY_TEXTS[filter].split(". ")[0] ?? "";

interface RowProps {
  icon: ReactNode;
  label: string;
  detail: string;
  /**
   * Only sets the look of the row; the switch itself comes with the children and must be given the
   * same value.
   */
  isOn: boolean;
  children: ReactNode;
}

/**
 * A detail of more than 60 characters is also given as a tip, so it can be read where the row has
 * no room for it.
 */
const Row = ({ icon, label, detail, isOn, children }: RowProps) => (
  <li className={`installed-row ${isOn ? "" : "is-off"}`}>
    {icon}
    <div className="installed-text">
      <strong>{label}</strong>
      <span data-tip={detail.length > 60 ? detail : undefined}>{detail}</span>
    </div>
    {children}
  </li>
);

interface ItemRowProps extends Pick<InstalledListProps, "onOpenFile"> {
  item: CustomizationItem;
  root: string;
}

function ItemRow({ item, root, onOpenFile }: ItemRowProps) {
  const { kind, label, path, hook } = item;
  // Undefined for the user's own things, which makes their switch hold in every folder.
  const scope = scopeOf(item, root);
  // Hooks have their own switches, which can be fixed and carry a note. For the other kinds
  // `isFixed` and `note` are undefined, so their switch can always be used.
  const { isOn, isFixed, note } = hook
    ? hookSwitch(hook, root)
    : { isOn: isCustomizationEnabled(item, scope) };
  // Must make the same choice as the reading above, or a switch would write to one store and show
  // the other. No state is set here: the store's notice redraws the list.
  const turn = (on: boolean) => (hook ? turnHook(hook, on, root) : setCustomizationEnabled(item, on, scope));
  return (
    <Row
      icon={
        <span className="installed-icon">
          <Icon name={INSTALLED_KIND_ICONS[kind]} size={14} />
        </span>
      }
      label={label}
      detail={[item.detail, note].filter(Boolean).join(" · ")}
      isOn={isOn}
    >
      {path && (
        <Button
          variant="quiet"
          aria-label={`Edit ${label}`}
          data-tip="Open the backing file"
          onClick={() => onOpenFile(path)}
        >
          Edit
        </Button>
      )}
      <Switch
        aria-label={`Enable ${label}`}
        data-tip="Enable / disable"
        checked={isOn}
        disabled={isFixed}
        onChange={turn}
      />
    </Row>
  );
}

function ServerRow({ server, mcp, onEdit }: { server: McpServer; mcp: McpServers; onEdit(): void }) {
  const { name, def, source, status } = server;
  const { busy, run } = useAction();
  // A server without a status yet counts as on; only `disabled` is off, so one that fails to
  // connect still shows its switch on.
  const isOn = status?.state !== "disabled";
  // A failure is shown and then dropped, so the servers are loaded again either way and the switch
  // returns to the true state. `busy` locks it until both steps are done.
  const turn = async (on: boolean) => {
    await switchMcpServer(name, on, mcp.root).catch(showError);
    await mcp.load();
  };
  return (
    <Row
      icon={<McpLogo id={name} size={24} />}
      label={name}
      detail={[getMcpTransport(def), MCP_CONFIG_PATHS[source], orgVerdictText(name, !isOn), unusedText(def)]
        .filter(Boolean)
        .join(" · ")}
      isOn={isOn}
    >
      {status && <ServerState status={status} />}
      <Button
        variant="quiet"
        aria-label={`Edit ${name}`}
        data-tip="Configure this MCP server"
        onClick={onEdit}
      >
        Edit
      </Button>
      <Switch
        aria-label={`Enable ${name}`}
        data-tip="Enable / disable"
        checked={isOn}
        disabled={busy}
        onChange={(on) => void run(() => turn(on))}
      />
    </Row>
  );
}
