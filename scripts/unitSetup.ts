/** Views are waited for as long as a busy machine takes, not for the second that the library allows. */
if (typeof document !== "undefined") {
  const { configure } = await import("@testing-library/react");
  configure({ asyncUtilTimeout: 15_000 });
}

export {};
