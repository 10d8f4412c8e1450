export interface PageConfig {
  /** Origin of the site that the page belongs to; its own address is the proxy's. */
  site: string;
  /** Pages that may frame this one and run scripts in it. */
  origins: readonly string[];
  /** Why this page stands in for the one that was asked for. */
  failure?: string | undefined;
}

/** Runs in the proxied page before its own scripts; it is sent as text, so it may use nothing from outside. */
function recordPage({ site, origins, failure }: PageConfig): void {
  const own = location.origin;
  const report = (kind: string, payload: object) =>
    window.parent.postMessage({ __twdevtools: true, kind, t: Date.now(), payload }, "*");
  /** As the site's own addresses are, and the other way round. */
  const toSite = (url: string) => (url.startsWith(own) ? site + url.slice(own.length) : url);
  const toOwn = (url: string) => {
    const whole = new URL(url, document.baseURI).href;
    return `${whole}/`.startsWith(`${site}/`) ? own + whole.slice(site.length) : whole;
  };
  const text = (value: unknown): string => {
    if (typeof value === "string") return value;
    if (value instanceof Error) return value.stack ?? String(value);
    try {
      return JSON.stringify(value) ?? String(value);
    } catch {
      return String(value);
    }
  };

  function recordConsole(): void {
    for (const level of ["log", "info", "warn", "error", "debug"] as const) {
      const original = console[level];
      console[level] = (...values: unknown[]) => {
        report("console", { level, text: values.map(text).join(" ") });
        original.apply(console, values);
      };
    }
    window.addEventListener(
      "error",
      (event) => {
        const { target } = event;
        if (event instanceof ErrorEvent) report("console", { level: "error", text: event.message });
        else if (target instanceof Element) {
          const url = target.getAttribute("src") ?? target.getAttribute("href");
          if (!url) return;
          const failed = { method: "GET", status: 0, error: `<${target.localName}> can't be loaded` };
          report("network", { ...failed, url: toSite(new URL(url, document.baseURI).href) });
        }
      },
      true,
    );
    window.addEventListener("unhandledrejection", (event) => {
      report("console", { level: "error", text: `Unhandled rejection: ${text(event.reason)}` });
    });
  }

  function recordRequests(): void {
    const originalFetch = window.fetch;
    window.fetch = async (input, init) => {
      const target = input instanceof Request ? input : toOwn(String(input));
      const request = new Request(target, init);
      const started = performance.now();
      const note = (more: object) =>
        report("network", {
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
        note({ status: 0, error: text(error) });
        throw error;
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
        report("network", { method, url: toSite(target), status: this.status, ms });
      });
      Reflect.apply(originalOpen, this, [method, target, ...rest]);
    };
  }

  /** A framed page's cookies are dropped unless they say that they may be used there. */
  function keepCookies(): void {
    const cookie = Object.getOwnPropertyDescriptor(Document.prototype, "cookie");
    if (!cookie?.set) return;
    Object.defineProperty(document, "cookie", {
      configurable: true,
      get: () => cookie.get?.call(document),
      set: (value: string) => {
        const plain = String(value).replace(/;\s*(domain=[^;]*|samesite=[^;]*|secure)/gi, "");
        cookie.set?.call(document, `${plain}; SameSite=None; Secure`);
      },
    });
  }

  function followPage(): void {
    const tell = () => report("page", { url: toSite(location.href), title: document.title });
    // Before any script of the page, which could keep the events below to itself.
    tell();
    window.addEventListener("DOMContentLoaded", () => {
      tell();
      new MutationObserver(tell).observe(document.head, {
        childList: true,
        subtree: true,
        characterData: true,
      });
    });
    window.addEventListener("load", tell);
    window.addEventListener("popstate", tell);
    window.addEventListener("hashchange", tell);
    for (const name of ["pushState", "replaceState"] as const) {
      const original = history[name];
      history[name] = function change(...args) {
        original.apply(this, args);
        tell();
      };
    }
    window.addEventListener("pagehide", () => report("leaving", {}));
    // A link to another site would leave the proxy: whoever shows the page opens it.
    window.addEventListener("click", (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
      if (!link || event.defaultPrevented || !/^https?:/.test(link.href) || link.origin === own) return;
      event.preventDefault();
      report("visit", { url: link.href });
    });
  }

  function runScripts(): void {
    window.addEventListener("message", (event) => {
      const { source, origin, data } = event;
      if (source !== window.parent || !origins.includes(origin) || typeof data?.__twrun !== "string") return;
      event.stopImmediatePropagation();
      const { id, __twrun: script } = data as { id: number; __twrun: string };
      try {
        // biome-ignore lint/security/noGlobalEval: running the application's scripts in the page is its purpose
        const value: unknown = window.eval(script);
        report("result", { id, value });
      } catch (error) {
        report("result", { id, error: text(error) });
      }
    });
  }

  if (failure) report("network", { method: "GET", status: 0, url: toSite(location.href), error: failure });
  recordConsole();
  recordRequests();
  keepCookies();
  followPage();
  runScripts();
}

/** Plain ASCII without an early end of the script element. */
const toScriptText = (value: unknown) => JSON.stringify(value).replaceAll("<", "\\u003c");

export const pageRecorder = (config: PageConfig): string =>
  `<script>(${recordPage.toString()})(${toScriptText(config)})</script>`;
