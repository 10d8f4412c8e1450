/**
 * Loaded by every Node.js inside a sandbox. Older ones know nothing of NODE_USE_ENV_PROXY, and their `fetch` would look
 * for the network itself. Does its work only when `fetch` is used: most programs never do.
 */
const DISPATCHER = Symbol.for("undici.globalDispatcher.1");

if (!process.allowedNodeEnvironmentFlags.has("--use-env-proxy"))
  Object.defineProperty(globalThis, DISPATCHER, {
    configurable: true,
    get() {
      delete globalThis[DISPATCHER];
      // Node.js 18 doesn't have it everywhere yet, and undici asks for it.
      globalThis.File ??= require("node:buffer").File;
      const { EnvHttpProxyAgent, setGlobalDispatcher } = require("undici");
      setGlobalDispatcher(new EnvHttpProxyAgent());
      return globalThis[DISPATCHER];
    },
  });
