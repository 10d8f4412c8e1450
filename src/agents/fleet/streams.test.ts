// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import { setOrchestratorOverride } from "../../services/orchestrator/index.ts";
import { SessionStreams } from "./streams.ts";

const streams = new SessionStreams();
afterEach(() => {
  streams.dispose();
  setOrchestratorOverride(null);
  vi.unstubAllGlobals();
});

it("follows an agent again as soon as its computer is back", () => {
  // One entry per connection made, so the length counts attempts.
  const sockets: EventTarget[] = [];
  class Socket extends EventTarget {
    constructor() {
      super();
      sockets.push(this);
    }
    close() {}
  }
  vi.stubGlobal("WebSocket", Socket);
  streams.open("agent", "session", { onEvents() {}, onLost() {} });
  setOrchestratorOverride("http://127.0.0.1:48000");
  expect(sockets, "one that works stays").toHaveLength(1);
  // The stream loses its socket and waits 1200 ms for its first retry, so the count stays at one.
  sockets[0]?.dispatchEvent(new Event("close"));
  expect(sockets).toHaveLength(1);
  // Announcing the same address again connects the waiting stream at once, in place of its timer;
  // no fake clock is needed.
  setOrchestratorOverride("http://127.0.0.1:48000");
  expect(sockets).toHaveLength(2);
});
