/*
 * Builds the page of one item from what the catalog says and, once it is installed, from what its
 * server reports. PluginDetail finds that server and passes its definition and status to the
 * sections, which decide for themselves what to show when these are missing. Installing goes
 * through the shared installs, while changes to the connection and saved secrets call mcp.load, so
 * that the page can show the new status. None of the sections here keeps state of its own.
 */
import { type ReactNode, useRef } from "react";
import { mcpPromptCommandName } from "../../agents/commands/mcpPrompts.ts";
import { Button } from "../../app/controls/Button.tsx";
import type { McpServer, McpServers } from "../../app/mcp/useMcpServers.ts";
import { useArrival } from "../../app/useArrival.ts";
import { mcpSecretNames } from "../../lib/mcp/launch.ts";
import type { McpServerStatus } from "../../lib/orchestratorApi.ts";
import { getMcpTransport, getToolDisplayName, type McpServerDef } from "../../services/mcp/index.ts";
import type { ListedItem } from "../catalog/marketplace.ts";
import { hookOf, isInstalled } from "../install/install.ts";
import { ServerConnection } from "../server/ServerConnection.tsx";
import { ServerSecrets } from "../server/ServerSecrets.tsx";
import { ServerState } from "../server/ServerState.tsx";
import { BundleSkills } from "./BundleSkills.tsx";
import { DetailSection } from "./DetailSection.tsx";
import { InstallButton, ItemBadges, ItemLogo } from "./ItemParts.tsx";
import { INSTALL_PATHS, KIND_LABELS } from "./kinds.ts";
import type { Installs } from "./useInstalls.ts";
import "./marketplace.css";

interface PluginDetailProps {
  item: ListedItem;
  installs: Installs;
  mcp: McpServers;
  onBack(): void;
}

/** The page of one item of the marketplace. */
export function PluginDetail({ item, installs, mcp, onBack }: PluginDetailProps) {
  const { name, kind, description, bundle } = item;
  // With a tabIndex of -1, the heading can take focus from script without becoming a stop for the
  // Tab key.
  const heading = useRef<HTMLHeadingElement>(null);
  useArrival(heading);
  const isThere = isInstalled(item, installs.installed);
  // Matched by name, and only while the item counts as installed, so a server that merely has the
  // same name isn't shown for an item that isn't there. Where one is found, its own definition
  // goes before the catalog's in the server and secrets sections, as the two may differ.
  const server = isThere ? mcp.servers?.find((other) => other.name === item.mcp?.name) : undefined;
  return (
    <div className="market-detail">
      <Button
        variant="quiet"
        icon="arrow-left"
        className="market-back"
        aria-label="Back to the marketplace"
        onClick={onBack}
      >
        Back
      </Button>
      <header className="market-detail-head">
        <ItemLogo item={item} size={56} />
        <div className="market-detail-title">
          <h2 ref={heading} tabIndex={-1}>
            {name}
          </h2>
          <p>
            {bundle?.author ?? KIND_LABELS[kind]} <ItemBadges item={item} />
          </p>
        </div>
        <InstallButton item={item} installs={installs} />
      </header>
      <p>{description}</p>
      {bundle && bundle.skills.length > 0 && <BundleSkills bundle={bundle} installs={installs} />}
      {item.mcp && !bundle?.skills.length && <NoSkillsSection />}
      {item.mcp && (
        <ServerSection def={server?.def ?? item.mcp.def} name={item.mcp.name} server={server} mcp={mcp} />
      )}
      {item.mcp && <ToolsSection status={server?.status} isInstalled={isThere} />}
      {server?.status && <OffersSections status={server.status} />}
      {item.mcp && <SecretsSection def={server?.def ?? item.mcp.def} onSaved={() => void mcp.load()} />}
      <ContentsSection item={item} />
      <DetailSection title="Details">
        <dl className="market-facts">
          <Fact name="Category">{item.category}</Fact>
          <Fact name="Type">{KIND_LABELS[kind]}</Fact>
          <Fact name="Installs to">
            <code>{kind === "rule" ? installs.installed.rulesFile : INSTALL_PATHS[kind]}</code>
          </Fact>
          {item.mcp && <Fact name="Transport">{getMcpTransport(item.mcp.def)}</Fact>}
          {item.mcp && <Fact name="Authentication">{authenticationOf(item.mcp.def)}</Fact>}
        </dl>
      </DetailSection>
    </div>
  );
}

/**
 * For servers whose bundle has no skills, or that have no bundle at all. The count of 0 is passed
 * on purpose: left out, the title would stand without a number.
 */
const NoSkillsSection = () => (
  <DetailSection title="Skills" count={0}>
    <p className="market-note">
      This publisher doesn't ship skills — nothing is missing. A skill is written guidance about when to reach
      for a server; without one the agent still gets every tool the server offers and decides from the tool
      descriptions. You can write your own in <code>.tarnwick/skills</code>.
    </p>
  </DetailSection>
);

const authenticationOf = (def: McpServerDef): string => {
  // Checked before the url, so a server with both a url and a named secret says "API key". One
  // with neither gets the last text.
  if (mcpSecretNames(def).length > 0) return "API key";
  return def.url
    ? "OAuth on first connect, where the server asks for it"
    : "Uses a credential already on this machine";
};

/**
 * The div keeps a term and its value together, which a dl allows around each pair.
 */
const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <div>
    <dt>{name}</dt>
    <dd>{children}</dd>
  </div>
);

/**
 * The Record makes the compiler ask for a sentence as soon as a state is added. For failed, the
 * status's own error follows the sentence.
 */
const STATE_HINTS: Record<McpServerStatus["state"], string> = {
  disabled: "Switched off. Turn it back on to use its tools.",
  connecting: "Connecting…",
  ready: "Connected.",
  missing_secret: "Waiting on a credential. Set the values listed under Requires.",
  needs_auth: "This server wants you to sign in before it will say what it can do.",
  failed: "This server could not be reached.",
};

interface ServerSectionProps {
  name: string;
  def: McpServerDef;
  /** Absent while it isn't installed. */
  server: McpServer | undefined;
  mcp: McpServers;
}

function ServerSection({ name, def, server, mcp }: ServerSectionProps) {
  // Can be absent although the server is installed. The text then offers a reconnect in place of a
  // state's hint.
  const status = server?.status;
  return (
    <DetailSection title="MCP Server">
      <div className="market-card-box">
        <div className="market-server">
          <strong>{name}</strong>
          {status && <ServerState status={status} />}
        </div>
        <code className="selectable">{def.url ?? [def.command, ...(def.args ?? [])].join(" ")}</code>
        {server && (
          <>
            <p>
              {status ? STATE_HINTS[status.state] : "Not connected yet. Reconnect to dial it now."}{" "}
              {status?.state === "failed" && status.error}
            </p>
            <ServerConnection server={server} root={mcp.root} onChanged={mcp.load} />
          </>
        )}
      </div>
    </DetailSection>
  );
}

function missingToolsNote(status: McpServerStatus | undefined, isInstalled: boolean): string {
  // Comes first, since before an install there is no status to go by. ToolsSection asks for this
  // note only when it has no tools to list.
  if (!isInstalled)
    return "Available once installed. A server declares its own tools when it connects, so they can't be listed in advance.";
  if (status?.state === "needs_auth")
    return "Sign in above and the server will tell us what it can do — most vendors show a stranger nothing.";
  if (status?.state === "ready")
    return "This server is connected but offers no tools. It may publish resources or prompts instead.";
  // Left for a server without a status and for the states disabled, connecting, missing_secret and
  // failed.
  return "Connect the server to list its tools — they are reported by the server itself, not by the catalog.";
}

function ToolsSection({ status, isInstalled }: { status?: McpServerStatus; isInstalled: boolean }) {
  // Without a status the heading gets no count; with one that lists no tools it gets 0. That tells
  // "not known yet" from "none".
  const tools = status?.tools ?? [];
  // The titles passed along begin with a name made from tool_remote, or from the tool's own key
  // when that has no entry. tool_titles is spread last, so a title given there replaces it.
  return (
    <DetailSection title="Tools" count={status && tools.length}>
      {tools.length > 0 ? (
        <div className="market-chips">
          {tools.map((tool) => (
            <span key={tool} data-tip={tool}>
              {getToolDisplayName(tool, {
                [tool]: getToolDisplayName(status?.tool_remote[tool] ?? tool),
                ...status?.tool_titles,
              })}
            </span>
          ))}
        </div>
      ) : (
        <p className="market-note">{missingToolsNote(status, isInstalled)}</p>
      )}
    </DetailSection>
  );
}

function OffersSections({ status }: { status: McpServerStatus }) {
  const { prompts, resources, resource_templates } = status;
  // Templates get their uriTemplate as uri, so both sorts go through one list, with uri as the key
  // and as the text where a description is lacking. The count covers both, and a section without
  // entries isn't rendered.
  const data = [
    ...resources,
    ...resource_templates.map((template) => ({ ...template, uri: template.uriTemplate })),
  ];
  return (
    <>
      {prompts.length > 0 && (
        <DetailSection title="Prompts" count={prompts.length}>
          <p className="market-note">
            Starting points this server offers. Type <code>/</code> in the composer to run one — they fill the
            box for you to edit rather than sending anything on your behalf.
          </p>
          <ul className="market-rows">
            {prompts.map((prompt) => (
              <li key={prompt.name}>
                <code>/{mcpPromptCommandName(status.name, prompt.name)}</code>
                <span>{prompt.title ?? prompt.description ?? "No description."}</span>
              </li>
            ))}
          </ul>
        </DetailSection>
      )}
      {data.length > 0 && (
        <DetailSection title="Resources" count={data.length}>
          <p className="market-note">
            Data this server can hand over. The agent cannot reach for it on its own.
          </p>
          <ul className="market-rows">
            {data.map(({ uri, title, name, description }) => (
              <li key={uri} data-tip={uri}>
                <strong>{title ?? name}</strong>
                <span>{description ?? uri}</span>
              </li>
            ))}
          </ul>
        </DetailSection>
      )}
    </>
  );
}

function SecretsSection({ def, onSaved }: { def: McpServerDef; onSaved(): void }) {
  // Counted from the definition alone. When it names no secrets, the whole section is left out.
  const count = mcpSecretNames(def).length;
  return count > 0 ? (
    <DetailSection title="Requires" count={count}>
      <ServerSecrets def={def} onSaved={onSaved} />
    </DetailSection>
  ) : null;
}

/** The whole text that an install writes, so that nobody takes it unread. */
function ContentsSection({ item }: { item: ListedItem }) {
  // A hook's text is looked up through hookOf. For other kinds the empty object leaves both names
  // undefined, and body is used instead.
  const { command, prompt } = item.kind === "hook" ? hookOf(item).hook : {};
  const text = item.kind === "hook" ? (command ?? prompt) : item.body;
  // The type is checked because a hook may have neither text and an item no body. Text of nothing
  // but spaces makes no section either.
  return typeof text === "string" && text.trim() ? (
    <DetailSection title="Contents">
      <pre className="market-contents selectable">{text.trim()}</pre>
    </DetailSection>
  ) : null;
}
