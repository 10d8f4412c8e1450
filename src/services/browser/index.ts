/** The state of the built-in browser that outlives its pane. */
export * from "./address.ts";
export * from "./agentPages.ts";
export * from "./context.ts";
export * from "./events.ts";
export * from "./localServerUrl.ts";
