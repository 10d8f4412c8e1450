import { afterAll, vi } from "vitest";

/** How long a busy machine may take for what a test waits for: real processes, files and views. */
const PATIENCE_MS = 60_000;

const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options });

// Code that is loaded when it is needed first may still be coming, which ends a run as a failed one.
afterAll(() => vi.dynamicImportSettled());

if (typeof document !== "undefined") {
  // Beside Node's own, the document's would not be seen.
  const { window } = (globalThis as unknown as { jsdom: { window: Window } }).jsdom;
  for (const name of ["localStorage", "sessionStorage"] as const)
    Object.defineProperty(globalThis, name, { configurable: true, writable: true, value: window[name] });
  const { cleanup, configure } = await import("@testing-library/react");
  configure({ asyncUtilTimeout: PATIENCE_MS });
  // The test's document has no layout, and so nothing that could change its size.
  globalThis.ResizeObserver = class {
    observe() {}
    unobserve() {}
    disconnect() {}
  };
  const { afterEach } = await import("vitest");
  const { forgetPlaces } = await import("../src/services/places.ts");
  // Each test begins as a newly opened window does, and leaves no view that goes on without a document.
  afterEach(() => {
    cleanup();
    forgetPlaces();
  });
  // A window that closes ends its timers; these are Node's, and would go on when the document has gone.
  const timers = new Set<NodeJS.Timeout>();
  let closed = false;
  for (const name of ["setTimeout", "setInterval"] as const) {
    const start = globalThis[name] as typeof setTimeout;
    const startForWindow = (...args: Parameters<typeof setTimeout>) => {
      const timer = start(...args);
      if (closed) clearTimeout(timer);
      else timers.add(timer);
      return timer;
    };
    globalThis[name] = Object.assign(startForWindow, start) as typeof setTimeout & typeof setInterval;
  }
  afterAll(() => {
    closed = true;
    for (const timer of timers) clearTimeout(timer);
  });
}
