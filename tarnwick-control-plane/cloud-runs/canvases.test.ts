/*
 * Checks canvases from an agent's answer to the page in a real browser. The tests hand an answer
 * to keepCanvases, fetch the list as Ada and open the signed addresses it gives. What a canvas
 * tries to send out is caught in two ways: a UDP socket hears calls between browsers, and the
 * page's request events show navigation. The cloud and the browser are shared, while each test
 * launches a run of its own to hold its canvases.
 */
import { createSocket } from "node:dgram";
import { launch } from "puppeteer-core";
import { afterAll, expect, onTestFinished, test, vi } from "vitest";
import type { CloudCanvas } from "../../src/lib/cloudRuns/records.ts";
import { escapeHtmlAttr } from "../../src/lib/escapeHtml.ts";
import { findBrowser } from "../../system/findBrowser.ts";
import { startTeam } from "../testing/team.ts";
import { keepCanvases } from "./canvases.ts";

const { cloud, ada } = await startTeam("Ada");
const browser = await launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
afterAll(() => browser.close());

/**
 * Four blocks, of which three become canvases: a component, a page that reaches for cookies and a
 * page that tries to leave. The bash block is no kind of canvas and is passed over.
 */
const ANSWER = `Here they are.

\`\`\`tsx
export default function Totals() {
  return <h1>{1 + 1} runs</h1>;
}
\`\`\`

\`\`\`html
<title>Weekly report</title><p>Calm</p>
<script>
  document.cookie;
</script>
\`\`\`

\`\`\`html
<h1>Leaving</h1><script>location.href = "http://127.0.0.1:1/?all=secret"</script>
\`\`\`

\`\`\`bash
ls
\`\`\`
`;

/** Whom calls between browsers ask for their own address, with a name that could be anything. */
async function startRelay() {
  const heard: string[] = [];
  // As latin1 each byte becomes one character, so binary messages are kept without loss.
  const socket = createSocket("udp4", (message) => heard.push(message.toString("latin1")));
  // Port 0 lets the system choose a free one, which the address then names.
  await new Promise<void>((resolve) => socket.bind(0, "127.0.0.1", resolve));
  onTestFinished(() => void socket.close());
  return { heard, address: `127.0.0.1:${socket.address().port}` };
}

test("a canvas tells nobody what the agent has read, by itself or through inner frames", async () => {
  const { db, runs } = cloud.services;
  const relay = await startRelay();
  const call = `<script>
    const call = new RTCPeerConnection({ iceServers: [{ urls: "stun:${relay.address}" }] });
    call.createDataChannel("x");
    call.createOffer().then((offer) => call.setLocalDescription(offer));
  </script>`;
  const quoted = escapeHtmlAttr(call);
  const run = runs.launch(ada.account, { prompt: "Draw", repoUrl: "https://example.com/a/b", source: "web" });
  // The run is needed only as the holder of canvases, so it is stopped at once.
  runs.stop(ada.account, run);
  // The same call is tried as a bare fragment, in a whole document, in an inner frame by srcdoc
  // and in one by a data address.
  const pages = [call, `<html>${call}</html>`, `<iframe srcdoc="${quoted}"></iframe>`];
  pages.push(`<iframe src="data:text/html,${encodeURIComponent(call)}"></iframe>`);
  keepCanvases(db, run, pages.map((code) => `\`\`\`html\n${code}\n\`\`\``).join("\n\n"));
  const { canvases } = await ada.json<{ canvases: CloudCanvas[] }>(`/v1/agent/sessions/${run}/canvases`);
  expect(canvases).toHaveLength(pages.length);
  const page = await browser.newPage();
  onTestFinished(() => page.close());
  // The relay does hear what no rule keeps in.
  await page.goto(`data:text/html,${encodeURIComponent(call)}`);
  await vi.waitFor(() => expect(relay.heard.length).toBeGreaterThan(0));
  // Leaving the page ends its call, so that no late message lands in the emptied list.
  await page.goto("about:blank");
  relay.heard.length = 0;
  for (const { view_path } of canvases) {
    await page.goto(cloud.url + view_path, { waitUntil: "domcontentloaded" });
    // Silence can't be waited for as an event, so each canvas gets a fixed time in which to be
    // heard.
    await new Promise((resolve) => setTimeout(resolve, 1500));
  }
  expect(relay.heard).toEqual([]);
});

test("an answer that only begins blocks holds up nobody", () => {
  const { db, runs } = cloud.services;
  const run = runs.launch(ada.account, { prompt: "Draw", repoUrl: "https://example.com/a/b", source: "web" });
  runs.stop(ada.account, run);
  const start = performance.now();
  // The first line opens a block, and the other lines carry a language and so can't close it. They
  // are taken as its code, and without an end nothing is kept.
  expect(keepCanvases(db, run, "```a\n".repeat(200_000))).toEqual([]);
  expect(performance.now() - start).toBeLessThan(2000);
});

test("an agent's canvases open in a browser without a sign-in, as long as they may", async () => {
  const { db, runs } = cloud.services;
  const run = runs.launch(ada.account, { prompt: "Draw", repoUrl: "https://example.com/a/b", source: "web" });
  runs.stop(ada.account, run);
  // The heading of the component holds a brace, so its title falls back to the label of its kind.
  // The others are named by their title and h1.
  expect(keepCanvases(db, run, ANSWER)).toEqual(["Component", "Weekly report", "Leaving"]);
  // Said again with the next answer.
  expect(keepCanvases(db, run, ANSWER)).toEqual([]);
  const list = async () =>
    (await ada.json<{ canvases: CloudCanvas[] }>(`/v1/agent/sessions/${run}/canvases`)).canvases;
  const [component, report, leaving] = (await list()) as [CloudCanvas, CloudCanvas, CloudCanvas];

  const textAt = async (address: string) => {
    const page = await browser.newPage();
    const gone: string[] = [];
    page.on("request", (request) => gone.push(request.url()));
    await page.goto(address, { waitUntil: "networkidle0" });
    // The first frame is the page around the canvas, the second the canvas itself.
    const text = await page.frames()[1]?.evaluate(() => document.body.textContent?.trim() ?? "");
    await page.close();
    return { text, gone: gone.filter((url) => /^http/.test(url) && !url.startsWith(cloud.url)) };
  };
  expect((await textAt(cloud.url + component.view_path)).text).toContain("2 runs");
  // It has an origin of its own, where there are no cookies to read.
  expect((await textAt(cloud.url + report.view_path)).text).toContain("Calm");
  expect((await textAt(cloud.url + leaving.view_path)).gone).toEqual([]);
  // The signature was made for the report's id, so it doesn't open another canvas of the same run.
  const forged = report.view_path.replace(report.id, component.id);
  expect((await fetch(cloud.url + forged)).status).toBe(404);

  const share = (shared: boolean) =>
    ada.json<CloudCanvas>(`/v1/agent/canvases/${report.id}/share`, { shared });
  const { share_url = "" } = await share(true);
  // The list is in the order of the answer, so the report is second.
  expect((await list())[1]).toMatchObject({ shared: true, share_url });
  expect((await textAt(share_url)).text).toContain("Calm");
  expect(await share(false)).not.toHaveProperty("share_url");
  // Taking back the share clears the secret, and the old address finds nothing.
  expect((await fetch(share_url)).status).toBe(404);
});
