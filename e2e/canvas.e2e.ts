/** Live previews in the real shell, whose browser gets their libraries from the application itself. */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { artifactUrl } from "../src/lib/artifactUrl.ts";
import type { TarnwickBridge } from "../src/lib/bridge.ts";
import { buildCanvasDocument, type CanvasKind } from "../src/lib/canvas/canvasDocument.ts";
import { canvasSandbox } from "../src/lib/canvas/canvasRules.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";

let app: Tarnwick;
beforeAll(async () => {
  app = await startTarnwick();
});
afterAll(() => app?.stop());

/** Shows the canvas as answers do; answers its frame. */
async function show(kind: CanvasKind, code: string, mayUseNetwork = false) {
  // Functions given to evaluate run in the page and can't see the variables here, so the document
  // and the permission go in as arguments. The bridge answers an id, from which the frame's
  // address is made.
  const id = await app.page.evaluate(
    (html, mayUseNetwork) =>
      (window as unknown as { tarnwick: TarnwickBridge }).tarnwick.registerArtifact(html, mayUseNetwork),
    buildCanvasDocument(kind, code),
    mayUseNetwork,
  );
  // Takes the same permission as the registration above; the two have to agree on whether the
  // canvas may use the network.
  const rights = canvasSandbox(kind, mayUseNetwork);
  const frame = await app.page.evaluateHandle(
    (src, rights) => {
      const frame = document.createElement("iframe");
      // The sandbox is set before the address and before the frame joins the page, since its rules
      // apply to documents loaded afterwards.
      frame.setAttribute("sandbox", rights);
      frame.src = src;
      document.body.append(frame);
      return frame;
    },
    artifactUrl(id),
    rights,
  );
  const content = await frame.asElement()?.contentFrame();
  if (!content) throw new Error("The canvas has no frame.");
  return content;
}

/**
 * Has type annotations, an import and JSX, none of which a browser runs as they stand. It is shown
 * without props, so it starts at 3 and a click makes it 4.
 */
const COUNTER = `import { useState } from "react";
type Props = { start?: number };
export default function Counter({ start = 3 }: Props) {
  const [n, setN] = useState<number>(start);
  return <button onClick={() => setN(n + 1)}>{n}</button>;
}`;

it("runs components, with their types and imports, apart from the application", async () => {
  const frame = await show("react", COUNTER);
  const button = await frame.waitForSelector("button");
  await button?.evaluate((element) => element.click());
  await frame.waitForFunction(() => document.querySelector("button")?.textContent === "4");
  // Reading the parent's document throws when the frame has another origin. Only then is the
  // frame's own window checked for the bridge, so "nothing" means that both ways are closed.
  const reached = await frame.evaluate(() => {
    try {
      return parent.document.title;
    } catch {
      return "tarnwick" in window ? "bridge" : "nothing";
    }
  });
  expect(reached).toBe("nothing");
});

// The first component has no export and must still be drawn. The other two can't run, and the
// reason has to appear in the canvas in place of the component.
it.each([
  ["const Main = () => <b>main</b>", "main"],
  ["const App = (", "Unexpected token"],
  ['import pad from "lodash"; const App = pad', "lodash"],
])("a component written as %j shows %j", async (code, text) => {
  const frame = await show("react", code);
  await frame.waitForFunction(
    (text) => document.getElementById("root")?.textContent?.includes(text),
    {},
    text,
  );
});

it("draws diagrams", async () => {
  const frame = await show("mermaid", "flowchart LR\n  A[Request] --> B[Done]");
  await frame.waitForFunction(() => document.querySelector("svg")?.textContent?.includes("Request"));
});

it("sends nothing away before the user allows it", async () => {
  const asked: string[] = [];
  // Notes the path of every request that arrives; the open CORS header keeps a permitted fetch
  // from failing on the reply.
  const server = createServer((request, reply) => {
    asked.push(request.url ?? "");
    reply.setHeader("access-control-allow-origin", "*").end();
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Tries to load a page in advance, to fetch and to load an image. An image that fails also ends
  // its promise, and allSettled accepts failures, so the mark on the body is set whether or not
  // the calls get through.
  const code = `<link rel="prerender" href="${url}/advance"><script>
    const image = () => new Promise((done) => {
      const image = Object.assign(new Image(), { onload: done, onerror: done });
      image.src = "${url}/image";
    });
    Promise.allSettled([fetch("${url}/fetch"), image()]).then(() => {
      document.body.dataset.calls = typeof RTCPeerConnection;
    });
  </script>`;
  try {
    const closed = await show("html", code);
    // The mark appears after both attempts have ended, and its value tells that the page has no
    // RTCPeerConnection.
    await closed.waitForSelector("[data-calls=undefined]");
    await closed.evaluate((page) => {
      location.href = page;
    }, `${url}/page`);
    // The refused change of address ends on the browser's own error page.
    await vi.waitFor(() => expect(closed.url()).toMatch(/^chrome-error:/));
    const clicked = await show("html", `<button onclick='open("${url}/window")'>Next</button>`);
    // A real click, because browsers hold back windows that a page opens without one; here the
    // canvas has to be what stops it.
    await (await clicked.waitForSelector("button"))?.click();
    // Leaves a late request time to reach the server before the list is checked for being empty.
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(asked).toEqual([]);
    await show("html", code, true);
    // With the network allowed, the same code gets its fetch and image through, while /advance is
    // still not expected. This also proves that the server would have noticed the earlier
    // attempts.
    await vi.waitFor(() => expect(asked.sort()).toEqual(["/fetch", "/image"]));
  } finally {
    server.close();
    // Closing the server only stops new connections; those kept alive by the browser are ended
    // here.
    server.closeAllConnections();
  }
});
