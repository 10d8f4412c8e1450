/** Runs in the proxied page before its own scripts; it is sent as text, so it may use nothing from outside. */
function recordPage(): void {
  const report = (kind: string, payload: object) =>
    window.parent.postMessage({ __twdevtools: true, kind, t: Date.now(), payload }, "*");
  const text = (value: unknown): string => {
    if (typeof value === "string") return value;
    if (value instanceof Error) return value.stack ?? String(value);
    try {
      return JSON.stringify(value) ?? String(value);
    } catch {
      return String(value);
    }
  };
  for (const level of ["log", "info", "warn", "error", "debug"] as const) {
    const original = console[level];
    console[level] = (...values: unknown[]) => {
      report("console", { level, text: values.map(text).join(" ") });
      original.apply(console, values);
    };
  }
  window.addEventListener("error", (event) => report("console", { level: "error", text: event.message }));
  window.addEventListener("unhandledrejection", (event) => {
    report("console", { level: "error", text: `Unhandled rejection: ${text(event.reason)}` });
  });
  const originalFetch = window.fetch;
  window.fetch = async (...args) => {
    const request = new Request(...args);
    const started = performance.now();
    const note = (more: object) =>
      report("network", {
        method: request.method,
        url: request.url,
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
    const started = performance.now();
    this.addEventListener("loadend", () => {
      const ms = Math.round(performance.now() - started);
      report("network", { method, url: String(new URL(url, location.href)), status: this.status, ms });
    });
    Reflect.apply(originalOpen, this, [method, url, ...rest]);
  };
}

export const PAGE_RECORDER = `<script>(${recordPage.toString()})()</script>`;
