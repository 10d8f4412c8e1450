/**
 * How long servers keep a connection that nobody uses. A client that uses it again just as it is closed would see its
 * request fail; usual clients and proxies let go of it themselves within a minute.
 */
export const KEEP_ALIVE_MS = 75_000;
