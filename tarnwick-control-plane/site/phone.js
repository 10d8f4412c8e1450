// The phone side of remote control: computers, their agents, one transcript with a message box.
const root = document.getElementById("phone");
const REFRESH_MS = 3000;

/** Where the user is; "back" of the browser works because it lives in the address. */
const place = () => {
  const [device, agent] = location.hash.slice(1).split("/").map(decodeURIComponent);
  return { device: device || null, agent: agent || null };
};
const link = (...parts) => `#${parts.map(encodeURIComponent).join("/")}`;

/** Browsers give no `randomUUID` to a page without encryption, as a server in the office has it. */
const newName = () => `${Date.now()}-${Math.random()}`;

const refusal = (status, text) => Object.assign(new Error(text), { status });

async function request(path, body, name = newName()) {
  const init = {
    method: body === undefined ? "GET" : "POST",
    headers: {
      "content-type": "application/json",
      accept: "application/json",
      ...(body && { "idempotency-key": name }),
    },
    body: body && JSON.stringify(body),
  };
  const send = () => fetch(`/phone/api/devices${path}`, init);
  // An answer gets lost on the way: under the same id, nothing is done twice.
  const reply = await send().catch(send);
  const answer = await reply.json();
  if (!reply.ok) throw refusal(reply.status, answer.detail);
  return answer;
}

/** Text only ever becomes text: transcripts hold what models and commands wrote. */
function element(tag, { onclick, ...attributes } = {}, ...children) {
  const node = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) if (value !== null) node.setAttribute(name, value);
  if (onclick) node.addEventListener("click", () => act(onclick));
  node.append(...children.filter((child) => child !== null));
  return node;
}

async function act(action) {
  try {
    await action();
    await refresh();
  } catch (error) {
    showError(error);
  }
}

function showError(error) {
  const text = error instanceof TypeError ? "No connection. Trying again…" : error.message;
  // Signed out, or no longer paired: what stands here is no longer this phone's to read.
  if ([401, 403, 404].includes(error.status)) {
    shown = "";
    const written = root.querySelector("textarea");
    root.replaceChildren(element("a", { href: "#" }, "‹ Your computers"), ...(written ? [written] : []));
  }
  root.querySelector("[role=alert]")?.remove();
  root.prepend(element("p", { class: "note fail", role: "alert" }, text));
}

const STATUS = {
  starting: "Starting",
  running: "Running",
  waiting: "Waiting for you",
  completed: "Finished",
  failed: "Failed",
};

function devicesView(devices) {
  if (devices.length === 0) {
    const hint = "Switch on Remote Control in Tarnwick's settings, or type /remote-control to an agent.";
    return [
      element("h1", {}, "Your computers"),
      element("p", { class: "muted" }, `None is connected yet. ${hint}`),
    ];
  }
  const row = (device) => {
    const pair = (label) =>
      element("button", { class: "primary", onclick: () => request(`/${device.id}/pair`, {}) }, label);
    const state = {
      none: () => pair("Pair this phone"),
      refused: () => pair("Ask again"),
      pending: () => null,
      approved: () => element("a", { class: "button", href: link(device.id) }, "Open"),
    }[device.pairing]();
    const note =
      device.pairing === "pending"
        ? element(
            "div",
            {},
            element("p", { class: "code" }, device.code),
            element(
              "p",
              { class: "muted small" },
              "Allow this phone on the computer if it shows the same code.",
            ),
          )
        : device.pairing === "refused"
          ? element("p", { class: "muted small" }, "The computer refused this phone.")
          : null;
    return element(
      "section",
      { class: "card" },
      element(
        "div",
        { class: "row" },
        element(
          "div",
          {},
          element("h2", {}, device.name),
          element("span", { class: "muted small" }, device.online ? "Online" : "Not reachable now"),
        ),
        state,
      ),
      note,
    );
  };
  return [element("h1", {}, "Your computers"), ...devices.map(row)];
}

function agentsView(device, { agents }) {
  const row = (agent) =>
    element(
      "a",
      { class: "card agent-card", href: link(device, agent.id) },
      element("strong", {}, agent.title),
      element(
        "span",
        { class: "muted small" },
        [STATUS[agent.status] ?? agent.status, agent.workspace].filter(Boolean).join(" · "),
      ),
    );
  const none = element("p", { class: "muted" }, "No agent has run on this computer yet.");
  return [
    element("a", { href: "#" }, "‹ Your computers"),
    element("h1", {}, "Agents"),
    ...(agents.length ? agents.map(row) : [none]),
  ];
}

/** As long as the control plane keeps what is meant for a computer: later it may no longer be wanted. */
const WANTED_MS = 10 * 60_000;

/**
 * What is written to one agent, until it has arrived: phones drop pages that nobody looks at. `leaving` has left the
 * box, under names by which it is done once; `seen` are the failures that the user knew of when writing on.
 */
function messagesTo(device, agent) {
  const key = `messages to ${device}/${agent}`;
  const read = () => ({ text: "", leaving: [], seen: [], ...JSON.parse(localStorage.getItem(key)) });
  const change = (fields) => localStorage.setItem(key, JSON.stringify({ ...read(), ...fields }));
  return { key, read, change };
}

const sending = new Set();

/** In their order. Without a connection they wait; what is refused comes back into the box with all that follow it. */
async function sendAll(device, agent) {
  const { key, read, change } = messagesTo(device, agent);
  if (sending.has(key)) return;
  sending.add(key);
  try {
    for (let [next] = read().leaving; next; [next] = read().leaving) {
      const { name, at, ...message } = next;
      if (Date.now() - at > WANTED_MS) {
        throw refusal(408, "There was no connection for ten minutes. Send it if it still counts.");
      }
      await request(`/${device}/commands`, { agent_id: agent, kind: "follow_up", ...message }, name);
      change({ leaving: read().leaving.slice(1) });
    }
  } catch (error) {
    if (error.status) {
      const { leaving, text } = read();
      const texts = [...leaving.map((message) => message.text), text];
      change({ leaving: [], text: texts.filter(Boolean).join("\n\n") });
      const box = root.querySelector("textarea");
      if (box?.name === key) box.value = read().text;
    }
    throw error;
  } finally {
    sending.delete(key);
  }
}

const waitingLine = ({ kind, text }) =>
  element("p", { class: "muted small" }, kind === "stop" ? "Stopping…" : `Sending: ${text}`);

function transcriptView(device, agent, commands) {
  const back = element("a", { href: link(device) }, "‹ Agents");
  if (!agent) return [back, element("p", { class: "muted" }, "This agent is no longer on the computer.")];
  const runs = /^(starting|running|waiting)$/.test(agent.status);
  // The oldest first, as in the transcript.
  const own = commands.filter((command) => command.agent_id === agent.id).reverse();
  const { key, read, change } = messagesTo(device, agent.id);
  const { text, leaving, seen } = read();
  const failed = own.filter(({ id, state }) => state === "failed" && !seen.includes(id));
  const waiting = [...own.filter(({ state }) => /queued|delivered/.test(state)), ...leaving];
  const box = element("textarea", {
    rows: "2",
    name: key,
    placeholder: "Send a follow-up…",
    "aria-label": "Follow-up",
  });
  box.value = text;
  box.addEventListener("input", () => change({ text: box.value }));
  const sendBox = () => {
    const { text, leaving } = read();
    if (!text.trim()) return;
    const message = { name: newName(), at: Date.now(), text, question_id: agent.question_id ?? "" };
    const known = own.filter(({ state }) => state === "failed").map(({ id }) => id);
    change({ text: "", leaving: [...leaving, message], seen: known });
    box.value = "";
    // At once, also on a slow line; whatever is drawn next takes its place.
    root.querySelector(".composer").before(waitingLine(message));
    shown += " ";
    return sendAll(device, agent.id);
  };
  const stop = () => request(`/${device}/commands`, { agent_id: agent.id, kind: "stop" });
  // A reload or the line has interrupted it.
  if (leaving.length > 0 && !sending.has(key)) void act(() => sendAll(device, agent.id));
  return [
    back,
    element("h1", {}, agent.title),
    element("p", { class: "muted small" }, STATUS[agent.status] ?? agent.status),
    element(
      "ol",
      { class: "lines" },
      ...agent.lines.map(({ kind, text }) => element("li", { class: `line ${kind}` }, text)),
    ),
    ...waiting.map(waitingLine),
    ...failed.map(({ error }) =>
      element("p", { class: "note fail" }, error || "The computer couldn't do that."),
    ),
    element(
      "div",
      { class: "composer" },
      box,
      element(
        "div",
        { class: "actions" },
        element("button", { class: "primary", onclick: sendBox }, "Send"),
        runs ? element("button", { onclick: stop }, "Stop") : null,
      ),
    ),
  ].filter((node) => node !== null);
}

async function view() {
  const { device, agent } = place();
  if (!device) return devicesView(await request(""));
  const state = await request(`/${device}`);
  if (!agent) return agentsView(device, state);
  return transcriptView(
    device,
    state.agents.find(({ id }) => id === agent),
    state.commands,
  );
}

let shown = "";
async function refresh() {
  const at = location.hash;
  const nodes = await view();
  if (at !== location.hash) return;
  const text = at + nodes.map((node) => node.outerHTML).join("");
  const unchanged = text === shown && !root.querySelector("[role=alert]");
  if (unchanged) return;
  const isNew = !shown.startsWith(`${at}<`);
  const isWriting = !isNew && root.querySelector("textarea") === document.activeElement;
  shown = text;
  const atEnd = innerHeight + scrollY >= document.body.scrollHeight - 80;
  root.replaceChildren(...nodes);
  const box = root.querySelector("textarea");
  if (isWriting) box?.focus();
  if (box && (atEnd || isNew)) scrollTo(0, document.body.scrollHeight);
}

async function loop() {
  if (document.visibilityState === "visible") await refresh().catch(showError);
  setTimeout(loop, REFRESH_MS);
}
addEventListener("hashchange", () => refresh().catch(showError));
document.addEventListener(
  "visibilitychange",
  () => document.visibilityState === "visible" && refresh().catch(showError),
);
loop();
