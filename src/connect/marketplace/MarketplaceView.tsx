/*
 * Shows the marketplace as a grid of cards and, in its place, the page of the item that was
 * chosen. The view reads the items from a store, keeps the chosen id and hands one shared installs
 * to both; the grid keeps search, category, kind and limit to itself. The grid is hidden rather
 * than unmounted, so going back finds it as it was left. A press on a card's name goes up through
 * onSelect, while its install button works on the shared installs directly.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import type { McpServers } from "../../app/mcp/useMcpServers.ts";
import { showError } from "../../app/notices/notices.ts";
import { useFocusBack } from "../../app/useFocusBack.ts";
import { useStored } from "../../app/useStored.ts";
import type { MarketplaceFilter } from "../../conversation/state/types.ts";
import { addFoldersFromDialog } from "../../services/workspace/index.ts";
import {
  type ListedItem,
  listMarketplaceItems,
  refreshDiscoveredServers,
  refreshMarketplaceCatalog,
  subscribeMarketplace,
} from "../catalog/marketplace.ts";
import { canInstall } from "../install/folder.ts";
import { refreshOrgMcpPolicy, subscribeOrgMcpPolicy } from "../policy/orgPolicy.ts";
import { InstallButton, ItemBadges, ItemLogo } from "./ItemParts.tsx";
import { KIND_LABELS } from "./kinds.ts";
import { McpSuggestForm } from "./McpSuggestForm.tsx";
import { PluginDetail } from "./PluginDetail.tsx";
import { type Installs, useInstalls } from "./useInstalls.ts";
import "./marketplace.css";

/**
 * Both the label of the first button and the value that switches the category filter off.
 */
const ALL = "All Plugins";
/** The registry may bring thousands: more come at a press. */
const CARDS_AT_ONCE = 120;

/**
 * One listener for two sources, since either may change what is listed. The caller gets a single
 * function that ends both.
 */
function subscribeItems(listener: () => void): () => void {
  const stops = [subscribeMarketplace(listener), subscribeOrgMcpPolicy(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

/**
 * Sorted before it goes into the Set, which keeps the order in which it first meets a value: Web,
 * Featured, Data, Web becomes Featured, Data, Web.
 */
const listCatalogCategories = (items: readonly ListedItem[]): string[] => [
  ...new Set(items.map(({ category }) => category).sort((a, b) => rank(a) - rank(b) || (a < b ? -1 : 1))),
];
const rank = (category: string) => (category === "Featured" ? 0 : 1);

function matches({ name, description, kind }: ListedItem, query: string): boolean {
  // The query is one phrase, not separate words: "git rule" finds only a text that holds exactly
  // that, in any case of letters. An empty one matches every item, since every string includes the
  // empty string.
  const words = query.trim().toLowerCase();
  return [name, description, kind].some((text) => text.toLowerCase().includes(words));
}

interface MarketplaceViewProps {
  filter: MarketplaceFilter;
  mcp: McpServers;
}

export function MarketplaceView({ filter, mcp }: MarketplaceViewProps) {
  // Blocked items go before anything else looks, so one that gets blocked while its page is open
  // is gone from there too and the grid comes back.
  const items = useStored(subscribeItems, listMarketplaceItems).filter(({ org }) => org !== "blocked");
  const installs = useInstalls(mcp.root);
  const [selected, setSelected] = useState("");
  // Runs once per mount. Nothing here waits for the three: the list is read again when
  // subscribeItems reports a change.
  useEffect(() => {
    void refreshMarketplaceCatalog();
    void refreshDiscoveredServers();
    void refreshOrgMcpPolicy();
  }, []);
  // Looked up by id on each render, so the page shows the current entry. An empty id, or one no
  // longer listed, means the grid.
  const item = items.find(({ id }) => id === selected);
  // Its div is always rendered, at times hidden, so the ref is filled before an item is chosen.
  const page = useRef<HTMLDivElement>(null);
  useFocusBack(page, item !== undefined);
  const close = () => {
    // Otherwise the message about a failed install would stay above the grid.
    installs.clearProblem();
    setSelected("");
  };
  return (
    <>
      {installs.problem && (
        <p className="market-problem is-sticky" role="alert">
          <Icon name="circle-alert" size={14} /> {installs.problem}{" "}
          {!canInstall(installs.root) && (
            <Button
              icon="folder-open"
              onClick={() => addFoldersFromDialog().then(installs.clearProblem, showError)}
            >
              Open Folder…
            </Button>
          )}
        </p>
      )}
      <div ref={page} hidden={!item}>
        {item && <PluginDetail key={item.id} item={item} installs={installs} mcp={mcp} onBack={close} />}
      </div>
      {/* Stays as it is while an item is looked at. */}
      <div hidden={item !== undefined}>
        <ItemGrid items={items} filter={filter} installs={installs} onSelect={setSelected} />
      </div>
    </>
  );
}

interface ItemGridProps {
  items: readonly ListedItem[];
  filter: MarketplaceFilter;
  installs: Installs;
  onSelect(id: string): void;
}

function ItemGrid({ items, filter, installs, onSelect }: ItemGridProps) {
  // The filter only gives query and kind their starting values. From then on they belong to the
  // grid, where "Show all" can drop the kind.
  const [query, setQuery] = useState(filter.query ?? "");
  const [category, setCategory] = useState(ALL);
  const [kind, setKind] = useState(filter.kind);
  // Grows by 120 a press: of 300 found, 120 show with 180 more offered, then 240 with 60, then all
  // of them.
  const [limit, setLimit] = useState(CARDS_AT_ONCE);
  const [isSuggesting, setSuggesting] = useState(false);
  const found = items.filter(
    (item) =>
      (category === ALL || item.category === category) &&
      (!kind || item.kind === kind) &&
      matches(item, query),
  );
  return (
    <>
      <div className="market-bar">
        <TextField
          icon="search"
          type="search"
          aria-label="Search the marketplace"
          placeholder="Search skills, rules, subagents, MCPs, and hooks"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <Button icon="plus" aria-expanded={isSuggesting} onClick={() => setSuggesting(!isSuggesting)}>
          Recommend an MCP
        </Button>
      </div>
      {isSuggesting && <McpSuggestForm onClose={() => setSuggesting(false)} />}
      <div className="market-columns">
        <nav className="market-categories" aria-label="Categories">
          {[ALL, ...listCatalogCategories(items)].map((name) => (
            <button
              key={name}
              type="button"
              aria-pressed={name === category}
              onClick={() => {
                setCategory(name);
                // Another category starts from its first 120 again, however far the last one was
                // opened.
                setLimit(CARDS_AT_ONCE);
              }}
            >
              {name}
            </button>
          ))}
        </nav>
        <div className="market-results">
          {kind && (
            <p className="market-filter">
              <span>
                Filtered to <strong>{kind}</strong> plugins.
              </span>
              <Button variant="quiet" onClick={() => setKind(undefined)}>
                Show all
              </Button>
            </p>
          )}
          {found.length === 0 && (
            <EmptyState icon="search" title="No plugins match your search.">
              <Button onClick={() => setSuggesting(true)}>Recommend one</Button>
            </EmptyState>
          )}
          <div className="market-grid">
            {found.slice(0, limit).map((item) => (
              <ItemCard key={item.id} item={item} installs={installs} onSelect={() => onSelect(item.id)} />
            ))}
          </div>
          {found.length > limit && (
            <Button className="market-more" onClick={() => setLimit(limit + CARDS_AT_ONCE)}>
              Show more ({found.length - limit})
            </Button>
          )}
        </div>
      </div>
    </>
  );
}

interface ItemCardProps {
  item: ListedItem;
  installs: Installs;
  onSelect(): void;
}

/**
 * Only the name opens the page. A handler on the whole card would also catch presses on the
 * install button inside it.
 */
const ItemCard = ({ item, installs, onSelect }: ItemCardProps) => (
  <article className="suite-card market-card">
    <div className="market-card-head">
      <ItemLogo item={item} size={30} />
      <button type="button" className="market-card-name" onClick={onSelect}>
        {item.name}
      </button>
      <span className="market-kind">{KIND_LABELS[item.kind]}</span>
    </div>
    <p>{item.description}</p>
    <div className="market-card-foot">
      <span>{item.category}</span>
      <ItemBadges item={item} />
      <InstallButton item={item} installs={installs} />
    </div>
  </article>
);
