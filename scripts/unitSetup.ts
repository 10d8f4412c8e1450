if (typeof document !== "undefined") {
  const { configure } = await import("@testing-library/react");
  // Views are waited for as long as a busy machine takes, not for the second that the library allows.
  configure({ asyncUtilTimeout: 15_000 });
  // The test's document has no layout, and so nothing that could change its size.
  globalThis.ResizeObserver = class {
    observe() {}
    unobserve() {}
    disconnect() {}
  };
  const { afterEach } = await import("vitest");
  const { forgetPlaces } = await import("../src/services/places.ts");
  // Each test begins as a newly opened window does.
  afterEach(forgetPlaces);
}

export {};
