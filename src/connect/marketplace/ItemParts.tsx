/** What a card and the page of an item have in common. */
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { McpLogo } from "../../app/icons/McpLogo.tsx";
import type { ListedItem } from "../catalog/marketplace.ts";
import { isInstalled } from "../install/install.ts";
import { KIND_ICONS } from "./kinds.ts";
import type { Installs } from "./useInstalls.ts";
import "./marketplace.css";

export function ItemLogo({ item, size }: { item: ListedItem; size: number }) {
  const { kind, id, name, mcp, bundle } = item;
  // The server's name picks the logo, or the item's id when there is no mcp. A bundle's logo goes
  // along as src.
  if (kind === "mcp") return <McpLogo id={mcp?.name ?? id} label={name} size={size} src={bundle?.logo} />;
  // The icon takes 45 % of the tile: 14 pixels in a card's 30, 25 in the page's 56.
  return (
    <span className="market-tile" style={{ width: size, height: size }}>
      <Icon name={KIND_ICONS[kind]} size={Math.round(size * 0.45)} />
    </span>
  );
}

/**
 * Both marks can show at once. Any value of org other than required adds none.
 */
export const ItemBadges = ({ item: { discovered, org } }: { item: ListedItem }) => (
  <>
    {discovered && (
      <span className="market-badge" data-tip="Published to the MCP registry since this version shipped">
        New
      </span>
    )}
    {org === "required" && (
      <span className="market-badge" data-tip="Your organization installs this for everyone">
        Required
      </span>
    )}
  </>
);

export function InstallButton({ item, installs }: { item: ListedItem; installs: Installs }) {
  const isThere = isInstalled(item, installs.installed);
  // The label to show while work on this item goes on, undefined when idle. It then serves as the
  // spoken name too, so aria-label is left out.
  const work = installs.busy.get(item.id);
  // What the organization requires can still be fetched while it's absent, but not removed once
  // it's there.
  return (
    <Button
      className="market-get"
      icon={isThere ? "check" : undefined}
      variant={isThere ? "quiet" : "secondary"}
      busy={work !== undefined}
      disabled={isThere && item.org === "required"}
      aria-label={work ? undefined : isThere ? `Remove ${item.name}` : `Get ${item.name}`}
      data-tip={isThere && item.org !== "required" ? "Remove it from this folder" : undefined}
      onClick={() => void installs.toggle(item)}
    >
      {work ?? (isThere ? "Installed" : "Get")}
    </Button>
  );
}
