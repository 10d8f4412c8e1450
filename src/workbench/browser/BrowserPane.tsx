/*
 * Shows a page in a sandboxed iframe, with address bar, history, auto-refresh, design picker and
 * DevTools around it. The pane's commands change the history first and then tell the PageFrame
 * what to do; the frame reports back through the callbacks given to connectPage, which bring the
 * history in line with what is really shown. A step or visit that may lose the page asks first and
 * then goes on through `latest`, as the pane may have rendered anew while the question was open.
 * Where a page is kept to agreed hosts, those it asked for in vain are gathered for KeptHereBar.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Spinner } from "../../app/controls/Spinner.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useStored } from "../../app/useStored.ts";
import { FRAME_COMMANDS, PANE_FRAME } from "../../lib/framedPage.ts";
import {
  BROWSER_HOME,
  getDevtoolsEvents,
  isAgreed,
  isKeptHere,
  letOut,
  mayLeavePage,
  noteAddress,
  onDevtoolsEvents,
  pushDevtoolsEvent,
  setBrowserUrl,
  unsavedPages,
} from "../../services/browser/index.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { guardTool, mayCloseTool } from "../closing.ts";
import { normalizeBrowserUrl } from "./browserAddress.ts";
import { DevtoolsPanel } from "./DevtoolsPanel.tsx";
import { DesignBar, DesignToggle } from "./design/DesignControls.tsx";
import { useDesignPicker } from "./design/useDesignPicker.ts";
import { FRAME_FEATURES, FRAME_RIGHTS } from "./frameRights.ts";
import { KeptHereBar } from "./KeptHereBar.tsx";
import { connectPage, type PageFrame } from "./pageFrame.ts";
import {
  askAgain,
  currentUrl,
  pageShown,
  pageStayed,
  startHistory,
  stepInHistory,
  visitPage,
} from "./pageHistory.ts";
import { AUTO_REFRESH_SECONDS, useAutoRefresh } from "./useAutoRefresh.ts";
import "./browserPane.css";

/**
 * An object and not a bare address, because its identity is what marks a new request.
 */
export interface PageRequest {
  url: string;
}

interface BrowserPaneProps {
  /** Tells it from all other tools of the window. */
  name: string;
  /** The page to show. Each new request is gone to, also one for the same address. */
  request: PageRequest;
  /** A change asks for the focus, as does a first value other than 0. */
  focusKey?: number;
  onClose(): void;
}

/** A browser for the application that the user works on. */
export function BrowserPane({ name, request, focusKey = 0, onClose }: BrowserPaneProps) {
  const { url } = request;
  // Only the first request gets in this way, as the initial value counts for the first render
  // alone. Later ones come through the effect that compares `given` with `request`.
  const [history, setHistory] = useState(() => startHistory(url));
  const [typed, setTyped] = useState(url);
  const [loading, setLoading] = useState(true);
  // Any text here hides the iframe and shows the reason in its place; "" means that the page may
  // be seen.
  const [refusal, setRefusal] = useState("");
  const [toolsOpen, setToolsOpen] = useState(false);
  // null until the effect has connected the iframe, hence the `page?.` in all commands.
  const [page, setPage] = useState<PageFrame | null>(null);
  const frame = useRef<HTMLIFrameElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const events = useStored(onDevtoolsEvents, getDevtoolsEvents);
  const shownUrl = currentUrl(history);
  /** That a page of an agent's has asked for in vain. */
  const [keptFrom, setKeptFrom] = useState<readonly string[]>([]);
  const picker = useDesignPicker(page, shownUrl);

  // Changes only what the pane knows, never the iframe. Whoever calls this or `go` to lead
  // elsewhere has to tell `page` as well.
  const show = (next: typeof history) => {
    setHistory(next);
    setTyped(currentUrl(next));
    setBrowserUrl(currentUrl(next));
  };
  const go = (next: typeof history) => {
    show(next);
    setLoading(true);
    setRefusal("");
    setKeptFrom([]);
  };
  const goBy = async (by: -1 | 1) => {
    const next = stepInHistory(history, by);
    // At either end of the history the same object comes back, and without this check the loading
    // sign would start with nothing to end it.
    if (next === history) return;
    go(next);
    // A truthy answer ends the loading sign here, without waiting for the iframe's load event.
    if (await page?.step(currentUrl(next), next.slots[next.index] ?? "")) setLoading(false);
  };
  const goTo = (target: string) => {
    const next = visitPage(history, target);
    // To load an address with a fragment again would only scroll there.
    if (next === history && URL.parse(target)?.hash) return reload();
    // visitPage returns the same object for the address already shown. Then no entry is added and
    // the address is loaded again; otherwise the new entry is visited.
    go(next === history ? askAgain(history) : next);
    if (next === history) page?.load(target);
    else page?.visit(target);
  };
  const reload = () => {
    setHistory(askAgain);
    setLoading(true);
    setRefusal("");
    // `refusal` still has the value of this render, although it was set to "" just above. After a
    // refusal the address is loaded from the start; otherwise the frame reloads and gets a way to
    // ask before unsaved work is lost.
    if (refusal) page?.load(shownUrl);
    else page?.reload(shownUrl, () => mayLeavePage(name));
  };
  /** Whoever is on the way out has been asked before. */
  const mayLeave = async () => history.arriving || mayLeavePage(name);
  const step = async (by: -1 | 1) => {
    const { slots, index } = stepInHistory(history, by);
    if (index === history.index) return;
    // A step to a slot that the page itself holds needs no question. `latest.current` matters
    // after the waiting: goBy must count from the history as it is then, not as it was at the
    // click.
    if ((await page?.holds(slots[index] ?? "")) || (await mayLeave())) await latest.current.goBy(by);
  };
  const visit = async (text: string) => {
    const target = normalizeBrowserUrl(text);
    if (!target) return;
    // Here `address` is a text and hides the ref to the input of the same name.
    const [address, place] = target.split("#");
    const isWithinPage = place !== undefined && address === shownUrl.split("#")[0];
    if (isWithinPage || (await mayLeave())) latest.current.goTo(target);
    else setTyped(shownUrl);
  };
  /** Nobody has asked for it just now: a text in the page stays, and no question takes the keys. */
  const refresh = async () => {
    // Skips this turn while a page is still loading or has unsaved input; the next turn tries
    // again.
    if (!loading && (await unsavedPages(name)).length === 0) reload();
  };
  const [refreshSeconds, setRefreshSeconds] = useAutoRefresh(() => void refresh());

  /** The page itself wants to go there, or its user. */
  const follow = async (address: string) => {
    const { host = "" } = URL.parse(address) ?? {};
    // Only an address not agreed to, wanted from a page that is kept here, is held back: its host
    // is listed once for KeptHereBar and nothing is loaded.
    if (!isKeptHere(shownUrl) || isAgreed(address)) return visit(address);
    setKeptFrom((hosts) => [...new Set([...hosts, host])]);
  };
  /** As the user wishes now. */
  const visitFreely = (text: string) => {
    // Comes before the visit, so that the address is already free of the limits when it is loaded.
    letOut(normalizeBrowserUrl(text) ?? "");
    void visit(text);
  };
  const loadAnew = async () => {
    setKeptFrom([]);
    if (await mayLeave()) page?.load(shownUrl);
  };

  // Holds the functions of the newest render behind an unchanging ref. Callbacks that outlive a
  // render must go through it, or they would act on an old history.
  const latest = useLatest({ goBy, goTo, visit, follow, url });
  // Runs once for each mounted pane: with `url` among its dependencies, a new request would tear
  // down the connection and lose the page's state.
  useEffect(() => {
    if (!frame.current) return;
    const connected = connectPage(frame.current, {
      shown(url, _title, slot) {
        // Works from `now`, because this callback belongs to the first render and the `history` it
        // could see would be the one from the start.
        setHistory((now) => pageShown(now, url, slot));
        // A page that arrives late must not write into what the user is typing.
        if (document.activeElement !== address.current) setTyped(url);
        setBrowserUrl(url);
      },
      leaving: () => setLoading(true),
      refused(reason) {
        setLoading(false);
        setRefusal(reason);
      },
      // Goes through `follow` and not `visit`, else a page could leave its limits by asking the
      // pane to go there.
      visit: (address) => void latest.current.follow(address),
      kept(address) {
        const { host = "" } = URL.parse(address) ?? {};
        // For a host already listed the same array is returned, so React has nothing to render.
        if (host) setKeptFrom((hosts) => (hosts.includes(host) ? hosts : [...hosts, host]));
      },
      recorded: pushDevtoolsEvent,
    });
    connected.load(latest.current.url);
    setPage(connected);
    return connected.dispose;
  }, [latest]);
  useEffect(() => noteAddress(name, shownUrl), [name, shownUrl]);

  useEffect(
    () => guardTool(name, { mayLeave: () => mayLeavePage(name), focus: () => frame.current?.focus() }),
    [name],
  );
  const close = async () => {
    if (await mayCloseTool(name)) onClose();
  };

  const canGoOn = history.index < history.urls.length - 1;
  // The names serve twice: joined by commas they become an attribute of the iframe, and the event
  // brings one back in `detail` to be looked up here. A name must therefore contain no comma, and
  // one no longer offered finds nothing and does nothing.
  const rightClickCommands = {
    ...(history.index > 0 && { Back: () => void step(-1) }),
    ...(canGoOn && { Forward: () => void step(1) }),
    Reload: reload,
    Inspect: () => setToolsOpen(true),
  };
  const latestCommands = useLatest(rightClickCommands as Record<string, () => void>);
  useEffect(() => {
    const run = (event: Event) => latestCommands.current[(event as CustomEvent<string>).detail]?.();
    const shown = frame.current;
    shown?.addEventListener(FRAME_COMMANDS.event, run);
    return () => shown?.removeEventListener(FRAME_COMMANDS.event, run);
  }, [latestCommands]);

  useEffect(() => {
    if (focusKey > 0) address.current?.focus();
  }, [focusKey]);
  useEffect(() => {
    // After a reload it comes only when its tab is pressed, and whoever does that goes on in the page.
    if (document.activeElement?.id === name) frame.current?.focus();
  }, [name]);
  const given = useRef(request);
  useEffect(() => {
    // The first request is skipped, since connecting has loaded it already. Comparison is by
    // identity, so a caller must keep the object between renders: a fresh one with the same
    // address asks for another visit.
    if (given.current === request) return;
    given.current = request;
    void latest.current.visit(request.url);
  }, [request, latest]);

  const onKey = (event: KeyboardEvent) => {
    if (event.key === "Enter") {
      visitFreely(typed);
      frame.current?.focus();
    }
    if (event.key === "Escape") setTyped(shownUrl);
  };
  /** After a click on a button the next key is the page's, as in any browser; not when the button was pressed by a key. */
  const thenPage = (lead: () => void) => (event: MouseEvent) => {
    lead();
    // `detail` counts the clicks: 1 or more for the mouse, 0 when Enter or Space pressed the
    // button, and then the focus stays on it.
    if (event.detail > 0) frame.current?.focus();
  };
  const onPaneKey = (event: KeyboardEvent) => {
    // Ctrl+L or Cmd+L, without other modifiers, leads to the address. Keys pressed inside the
    // framed page don't bubble out to this handler.
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey) return;
    if (event.key.toLowerCase() !== "l") return;
    event.preventDefault();
    address.current?.focus();
    address.current?.select();
  };
  return (
    <section className="browser" aria-label="Browser" onKeyDown={onPaneKey}>
      <div className="browser-bar">
        <IconButton
          icon="chevron-left"
          label="Back"
          disabled={history.index === 0}
          onClick={thenPage(() => void step(-1))}
        />
        <IconButton
          icon="chevron-right"
          label="Forward"
          disabled={!canGoOn}
          onClick={thenPage(() => void step(1))}
        />
        <IconButton icon="refresh" label="Reload" onClick={thenPage(reload)} />
        <AutoRefreshSelect seconds={refreshSeconds} onChange={setRefreshSeconds} />
        <IconButton
          className="is-spare"
          icon="home"
          label="Home"
          tip="Home (local dev server)"
          onClick={thenPage(() => visitFreely(BROWSER_HOME))}
        />
        <div className="browser-address">
          <input
            ref={address}
            aria-label="Address"
            placeholder="Search or enter URL"
            value={typed}
            spellCheck={false}
            autoComplete="off"
            onFocus={(event) => event.target.select()}
            onChange={(event) => setTyped(event.target.value)}
            onKeyDown={onKey}
          />
          {loading && <Spinner size={12} label="Loading" />}
        </div>
        <DesignToggle picker={picker} />
        <IconButton
          icon="code"
          label="DevTools"
          tip="Toggle DevTools (console + network)"
          active={toolsOpen}
          onClick={() => setToolsOpen(!toolsOpen)}
        />
        <IconButton
          icon="external-link"
          label="Open in system browser"
          onClick={() => void openExternalUrl(shownUrl)}
        />
        <IconButton icon="x" label="Close browser" onClick={() => void close()} />
      </div>
      <DesignBar picker={picker} />
      <KeptHereBar url={shownUrl} hosts={keptFrom} onChanged={() => void loadAnew()} />
      {refusal && (
        <EmptyState icon="circle-alert" title="This page can't be shown.">
          {refusal}
        </EmptyState>
      )}
      <iframe
        ref={frame}
        hidden={refusal !== ""}
        className="browser-frame"
        {...{
          [FRAME_COMMANDS.attribute]: Object.keys(rightClickCommands).join(),
          [FRAME_COMMANDS.site]: URL.parse(shownUrl)?.origin,
          [PANE_FRAME]: name,
        }}
        title="Browser page"
        sandbox={FRAME_RIGHTS}
        allow={FRAME_FEATURES}
        onLoad={({ isTrusted }) => {
          setLoading(false);
          // Trusted is the browser's own load event, and then a page has arrived. One sent by
          // script means that the page stayed: if /d was asked for from /b, history and address go
          // back to /b.
          if (isTrusted) return;
          // The shell's own word, as the browser says nothing when the frame keeps its page.
          if (pageStayed(history) !== history) show(pageStayed(history));
          // Whoever has just said that it stays isn't asked again every few seconds.
          if (refreshSeconds > 0) setRefreshSeconds(0);
        }}
      />
      {toolsOpen && <DevtoolsPanel events={events} />}
    </section>
  );
}

interface AutoRefreshProps {
  /**
   * 0 stands for no refreshing.
   */
  seconds: number;
  onChange(seconds: number): void;
}

/**
 * The dropdown deals in texts, so the seconds go in through String and come back through Number.
 */
const AutoRefreshSelect = ({ seconds, onChange }: AutoRefreshProps) => (
  <Dropdown
    className={`browser-refresh is-spare ${seconds > 0 ? "is-on" : ""}`}
    label="Auto-refresh"
    title={seconds > 0 ? `Reloading every ${seconds}s` : "Auto-refresh is off"}
    value={String(seconds)}
    groups={[{ options: AUTO_REFRESH_SECONDS.map(refreshOption) }]}
    onChange={(choice) => onChange(Number(choice))}
  />
);

/**
 * 0 becomes "Auto" and 30 becomes "30s". Being a const below its user is fine, as it is first read
 * when the select renders.
 */
const refreshOption = (seconds: number) => ({
  value: String(seconds),
  label: seconds === 0 ? "Auto" : `${seconds}s`,
});
