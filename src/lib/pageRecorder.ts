/** What runs in the pages of the browser pane, and what stands there when no page comes. */
import { consoleText } from "./consoleText.ts";
import { framedHostLabel } from "./framedPage.ts";
import { sourcePlaces } from "./sourcePlaces.ts";

interface PageConfig {
  /** Origin of the site that the page belongs to, when its own address is the proxy's. */
  site?: string;
  /** Pages that may frame this one and run scripts in it. */
  origins: readonly string[];
  /** Why this page stands in for the one that was asked for. */
  failure?: string | undefined;
  /** The page has a window of its own, where nobody looks at what it does. */
  inWindow?: boolean;
}

/** Runs in the page before its own scripts; it is sent as text, so it may use nothing from outside. */
function recordPage(
  { site: proxied, origins, failure, inWindow = false }: PageConfig,
  toSources: ReturnType<typeof sourcePlaces>,
  toText: typeof consoleText,
): void {
  const own = location.origin;
  const site = proxied ?? own;
  const report = (kind: string, payload: object, t = Date.now()) => {
    // A page that holds this one wouldn't know what to do with it.
    if (window.parent === window.top && !inWindow)
      window.parent.postMessage({ __twdevtools: true, kind, t, payload }, "*");
  };
  /** What the window gets at once; of all else it hears now and then, and of the newest only. */
  const MOST_AT_ONCE = 50;
  const MOST_KEPT = 500;
  const TELL_MS = 100;
  const later = window.setTimeout.bind(window);
  let count = 0;
  let untold: object[] = [];
  const tellRest = () => {
    count = 0;
    if (untold.length > 0) report("records", { records: untold.slice(-MOST_KEPT) });
    untold = [];
  };
  const isTooMuch = () => {
    if (count === 0) later(tellRest, TELL_MS);
    return ++count > MOST_AT_ONCE;
  };
  const record = (kind: string, payload: object, mayWait = isTooMuch(), t = Date.now()) => {
    if (!mayWait) report(kind, payload, t);
    else if (untold.push({ kind, t, payload }) > 2 * MOST_KEPT) untold = untold.slice(-MOST_KEPT);
  };
  /** Turns the proxy's addresses into the site's own, and the other way round. */
  const toSite = (url: string) => (url.startsWith(own) ? site + url.slice(own.length) : url);
  const toOwn = (url: string) => {
    const whole = new URL(url, document.baseURI).href;
    return `${whole}/`.startsWith(`${site}/`) ? own + whole.slice(site.length) : whole;
  };

  /** Behind another tab. */
  let isHidden = false;

  /** Errors whose places are looked up. */
  const unplaced = new Set<() => void>();
  const place = (trace: string, tell: (placed: string) => void) => {
    const tellOnce = (placed = trace) => {
      if (unplaced.delete(tellOnce)) tell(placed.replaceAll(`${own}/`, `${site}/`));
    };
    unplaced.add(tellOnce);
    toSources(trace).then(tellOnce, () => tellOnce());
  };
  const write = (level: string, line: string, mayWait = isTooMuch()) => {
    const at = Date.now();
    const tell = (placed: string) => record("console", { level, text: placed }, mayWait, at);
    if (!mayWait && (level === "error" || /\n\s+at /.test(line))) place(line, tell);
    else tell(line.replaceAll(`${own}/`, `${site}/`));
  };
  /** With where it happened, as browsers write it. */
  const traceOf = ({ message, error, filename, lineno, colno }: ErrorEvent) => {
    const trace = /\n\s+at .*/s.exec((error as Error | null)?.stack ?? "")?.[0];
    return message + (trace ?? (filename && `\n    at ${filename}:${lineno}:${colno}`));
  };

  function recordConsole(): void {
    for (const level of ["log", "info", "warn", "error", "debug"] as const) {
      const original = console[level];
      console[level] = (...values: unknown[]) => {
        const text = toText(values);
        // Tools that watch the browser get each line, and would be as busy as the page.
        if (isTooMuch()) return write(level, text, true);
        // As browsers show it beside the line. An error says by itself where it was made.
        const isPlain = /^(warn|error)$/.test(level) && !/\n\s+at /.test(text);
        const [, , caller = ""] = isPlain ? (new Error().stack ?? "").split("\n") : [];
        write(level, caller ? `${text}\n${caller}` : text, false);
        original.apply(console, values);
      };
    }
    window.addEventListener(
      "error",
      (event) => {
        const { target } = event;
        if (event instanceof ErrorEvent) write("error", traceOf(event));
        else if (target instanceof Element) {
          const url = target.getAttribute("src") ?? target.getAttribute("href");
          if (!url) return;
          const failed = { method: "GET", status: 0, error: `<${target.localName}> can't be loaded` };
          record("network", { ...failed, url: toSite(new URL(url, document.baseURI).href) });
        }
      },
      true,
    );
    // What a frame demands of the page is for whoever shows it.
    document.addEventListener("securitypolicyviolation", ({ blockedURI, originalPolicy }) => {
      if (
        originalPolicy.startsWith("default-src 'self' http://localhost:*") &&
        /^(https?|wss?):/.test(blockedURI)
      )
        report("kept", { url: blockedURI });
    });
    window.addEventListener("unhandledrejection", (event) => {
      write("error", `Unhandled rejection: ${toText([event.reason])}`);
    });
  }

  function recordRequests(): void {
    const originalFetch = window.fetch;
    window.fetch = async (input, init) => {
      const target = input instanceof Request ? input : toOwn(String(input));
      const request = new Request(target, init);
      const started = performance.now();
      const note = (more: object) =>
        record("network", {
          method: request.method,
          url: toSite(request.url),
          ms: Math.round(performance.now() - started),
          ...more,
        });
      try {
        const response = await originalFetch(request);
        note({ status: response.status });
        return response;
      } catch (error) {
        const ms = Math.round(performance.now() - started);
        place(toText([error]), (placed) => note({ status: 0, error: placed, ms }));
        throw error;
      }
    };
    const originalJson = Response.prototype.json;
    Response.prototype.json = async function json(this: Response) {
      const asked = new Error();
      try {
        return await originalJson.call(this);
      } catch (error) {
        if (!(error instanceof SyntaxError)) throw error;
        // The browser's own comes from no script, and pages aren't told when such an error is left unhandled.
        const told = new SyntaxError(error.message);
        told.stack = (asked.stack ?? "").replace("Error", () => String(told));
        throw told;
      }
    };
    const originalOpen = XMLHttpRequest.prototype.open;
    XMLHttpRequest.prototype.open = function open(
      this: XMLHttpRequest,
      method: string,
      url: string | URL,
      ...rest: unknown[]
    ) {
      const target = toOwn(String(url));
      const started = performance.now();
      this.addEventListener("loadend", () => {
        const ms = Math.round(performance.now() - started);
        record("network", { method, url: toSite(target), status: this.status, ms });
      });
      Reflect.apply(originalOpen, this, [method, target, ...rest]);
    };
  }

  /** A framed page's cookies are dropped unless they say that they may be used there. */
  function keepCookies(): void {
    const cookie = Object.getOwnPropertyDescriptor(Document.prototype, "cookie");
    if (!cookie?.set) return;
    const write = (value: string) => {
      // The site's name isn't the proxy's.
      const dropped = proxied
        ? /;\s*(domain=[^;]*|samesite=[^;]*|secure|priority=[^;]*)/gi
        : /;\s*(samesite=[^;]*|secure|priority=[^;]*)/gi;
      // The shell tells by the priority which ones their site has opened to others.
      const mark = /;\s*samesite=none/i.test(value) ? "" : "; Priority=High";
      cookie.set?.call(document, `${value.replace(dropped, "")}; SameSite=None; Secure${mark}`);
    };
    Object.defineProperty(document, "cookie", {
      configurable: true,
      get: () => cookie.get?.call(document),
      set: (value) => write(String(value)),
    });
    if (!window.cookieStore) return;
    const store = CookieStore.prototype;
    const writeInit = async (given: CookieInit) => {
      const { name, value, path = "/", domain, expires, sameSite = "strict" } = given;
      const parts = [`${name}=${value}`, `Path=${path}`, `SameSite=${sameSite}`];
      if (domain) parts.push(`Domain=${domain}`);
      if (expires != null) parts.push(`Expires=${new Date(expires).toUTCString()}`);
      write(parts.join("; "));
    };
    store.set = (given: string | CookieInit, value?: string) =>
      writeInit(typeof given === "string" ? { name: given, value: value ?? "" } : given);
    store.delete = (given) =>
      writeInit({ ...(typeof given === "string" ? { name: given } : given), value: "", expires: 0 });
  }

  function followPage(): void {
    const tell = () =>
      report("page", {
        url: toSite(location.href),
        title: document.title,
        slot: window.navigation?.currentEntry?.key,
      });
    // Before any script of the page, which could keep the events below to itself.
    tell();
    const arrive = () => {
      tell();
      report("arrived", {});
    };
    window.addEventListener("DOMContentLoaded", () => {
      arrive();
      new MutationObserver(tell).observe(document.head, {
        childList: true,
        subtree: true,
        characterData: true,
      });
    });
    window.addEventListener("load", arrive);
    window.addEventListener("popstate", tell);
    window.addEventListener("hashchange", tell);
    for (const name of ["pushState", "replaceState"] as const) {
      const original = history[name];
      history[name] = function change(...args) {
        original.apply(this, args);
        tell();
      };
    }
    window.addEventListener("pagehide", () => {
      for (const tell of unplaced) tell();
      tellRest();
      report("leaving", {});
    });
    // Where the frame lets the page open no windows, the link leads where any other does.
    const { featurePolicy } = document as { featurePolicy?: { allowsFeature(name: string): boolean } };
    const isLimited = featurePolicy?.allowsFeature("gamepad") === false;
    const onClick = (event: MouseEvent) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
      if (!link || event.defaultPrevented || !/^https?:/.test(link.href)) return;
      const isElsewhere =
        /^(?!_(self|top|parent)$)./i.test(link.target) ||
        event.button === 1 ||
        event.ctrlKey ||
        event.metaKey;
      if (!isElsewhere && (link.origin === own || event.button !== 0)) return;
      event.preventDefault();
      if (isElsewhere && !isLimited)
        window.open(link.href, link.target, link.relList.contains("opener") ? "" : "noopener");
      // Not every site can be shown in the same way: whoever shows the page opens it.
      else report("visit", { url: link.href });
    };
    window.addEventListener("click", onClick);
    window.addEventListener("auxclick", (event) => event.button === 1 && onClick(event));
  }

  /** A page that was opened by another one stands in a window of its own, without the browser's tabs. */
  function openWindows(): void {
    const original = window.open;
    window.open = (url, target, features = "") => {
      if (/^_(self|top|parent)$/i.test(target ?? "")) return original.call(window, url, target, features);
      const size = /\b(popup|width|height)\b/.test(features) ? "" : "popup,width=1100,height=800";
      return original.call(
        window,
        url && toOwn(String(url)),
        target,
        [features, size].filter(Boolean).join(","),
      );
    };
  }

  /** The browser does this only for pages of its own, not in frames of others. */
  function focusFirstField(): void {
    const focusField = () => {
      if (document.readyState === "loading" || !document.hasFocus()) return;
      window.removeEventListener("focus", focusField);
      if (document.activeElement === document.body)
        document.querySelector<HTMLElement>("[autofocus]")?.focus();
    };
    window.addEventListener("DOMContentLoaded", focusField);
    window.addEventListener("focus", focusField);
  }

  /**
   * As in a tab of its own, a page has the keys only when its user turns to it. Until then it may choose which field gets
   * them; the browser would take them from wherever the user types. It also forgets that field once the keys go to the
   * page around the frame.
   */
  function keepFocus(): void {
    let left: HTMLElement | null = null;
    let chosen: HTMLElement | null = null;
    const { focus } = HTMLElement.prototype;
    HTMLElement.prototype.focus = function focusField(this: HTMLElement, options) {
      if (document.hasFocus()) focus.call(this, options);
      else chosen = this;
    };
    window.focus = () => {};
    // Those typed while another site's page comes go to any page of that site, also to one behind another tab.
    for (const type of ["keydown", "keyup"])
      window.addEventListener(
        type,
        (event) => {
          if (!isHidden || document.hasFocus()) return;
          event.preventDefault();
          event.stopImmediatePropagation();
        },
        true,
      );
    window.addEventListener("focusout", (event) => {
      const [field] = event.composedPath();
      left = field instanceof HTMLElement ? field : null;
    });
    // Whoever goes on in the page has left the field for good.
    for (const type of ["pointerup", "keyup"])
      window.addEventListener(
        type,
        () => {
          // The key that has led elsewhere may be let go here.
          if (document.hasFocus()) left = null;
        },
        true,
      );
    window.addEventListener("focus", () => {
      const field = chosen ?? (document.activeElement === document.body ? left : null);
      chosen = null;
      field?.focus({ preventScroll: true });
    });
  }

  function runScripts(): void {
    window.addEventListener("message", (event) => {
      const { source, origin } = event;
      if (source !== window.parent || !origins.includes(origin)) return;
      const { id, __twrun: script, __twhidden: hidden } = (event.data ?? {}) as Record<string, unknown>;
      if (typeof hidden !== "boolean" && typeof script !== "string") return;
      event.stopImmediatePropagation();
      if (typeof hidden === "boolean") isHidden = hidden;
      if (typeof script !== "string") return;
      try {
        // biome-ignore lint/security/noGlobalEval: running the application's scripts in the page is its purpose
        const value: unknown = window.eval(script);
        report("result", { id, value });
      } catch (error) {
        report("result", { id, error: toText([error]) });
      }
    });
  }

  recordRequests();
  keepCookies();
  if (inWindow) return;
  if (failure) report("network", { method: "GET", status: 0, url: toSite(location.href), error: failure });
  recordConsole();
  followPage();
  openWindows();
  focusFirstField();
  keepFocus();
  runScripts();
}

/** Plain ASCII without an early end of the script element. */
const toScriptText = (value: unknown) => JSON.stringify(value).replaceAll("<", "\\u003c");

/** An element for the page's head, in one line: those of the page keep their numbers, which errors name. */
export const pageRecorder = (config: PageConfig & { site: string }): string => {
  const script = `(${recordPage})(${JSON.stringify(config)}, (${sourcePlaces})(), ${consoleText})`;
  return `<script>eval(${toScriptText(script)})</script>`;
};

/** A script for every frame of the application: it does its work in pages that stand there under their own address. */
export const frameRecorder = (origins: readonly string[]): string => `{
  const isPage = parent !== self && parent === top && /^https?:$/.test(location.protocol) && origin !== "null";
  if (isPage && !/(^${framedHostLabel("\\w{16}")}|\\.tarnwick)\\.localhost$/.test(location.hostname))
    (${recordPage})(${toScriptText({ origins })}, (${sourcePlaces})(), ${consoleText});
}`;

const escapeHtml = (text: string) => text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** `isLocal`: the site's server runs on this computer. */
export const failurePage = (
  host: string,
  reason: string,
  isLocal: boolean,
): string => `<!doctype html><meta charset="utf-8">
<title>${escapeHtml(host)} doesn't answer</title>
<style>:root{color-scheme:light dark}body{font:14px/1.5 system-ui,sans-serif;margin:15vh auto;max-width:42ch;padding:0 16px}h1{font-size:17px}</style>
<h1>${escapeHtml(host)} doesn't answer</h1>
<p>${isLocal ? "Start its server, then reload this page." : "Check the address and the network, then reload this page."}</p>
<p><small>${escapeHtml(reason)}</small></p>`;
