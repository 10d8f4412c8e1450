// The phone side of remote control: computers, their agents, one transcript with a message box.
const root = document.getElementById("phone");
const REFRESH_MS = 3000;

/** Where the user is; "back" of the browser works because it lives in the address. */
const place = () => {
  const [device, agent] = location.hash.slice(1).split("/").map(decodeURIComponent);
  return { device: device || null, agent: agent || null };
};
const link = (...parts) => `#${parts.map(encodeURIComponent).join("/")}`;

async function request(path, body) {
  const init = {
    method: body === undefined ? "GET" : "POST",
    headers: {
      "content-type": "application/json",
      accept: "application/json",
      ...(body && { "idempotency-key": `${Date.now()}-${Math.random()}` }),
    },
    body: body && JSON.stringify(body),
  };
  const send = () => fetch(`/phone/api/devices${path}`, init);
  // An answer gets lost on the way: under the same id, nothing is done twice.
  const reply = await send().catch(send);
  const answer = await reply.json();
  if (!reply.ok) throw Object.assign(new Error(answer.detail), { status: reply.status });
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

function transcriptView(device, agent, commands) {
  const back = element("a", { href: link(device) }, "‹ Agents");
  if (!agent) return [back, element("p", { class: "muted" }, "This agent is no longer on the computer.")];
  const send = (body) => request(`/${device}/commands`, { agent_id: agent.id, ...body });
  const runs = /^(starting|running|waiting)$/.test(agent.status);
  const failed = commands.find((command) => command.agent_id === agent.id);
  const waiting = commands.filter(
    (command) => command.agent_id === agent.id && /queued|delivered/.test(command.state),
  );
  const box = element("textarea", { rows: "2", placeholder: "Send a follow-up…", "aria-label": "Follow-up" });
  const sendBox = async () => {
    const text = box.value;
    if (!text.trim()) return;
    await send({ kind: "follow_up", text, question_id: agent.question_id ?? "" });
    // The box may have been drawn anew meanwhile.
    const now = root.querySelector("textarea");
    if (now?.value === text) now.value = "";
  };
  return [
    back,
    element("h1", {}, agent.title),
    element("p", { class: "muted small" }, STATUS[agent.status] ?? agent.status),
    element(
      "ol",
      { class: "lines" },
      ...agent.lines.map(({ kind, text }) => element("li", { class: `line ${kind}` }, text)),
    ),
    ...waiting.map((command) =>
      element(
        "p",
        { class: "muted small" },
        command.kind === "stop" ? "Stopping…" : `Sending: ${command.text}`,
      ),
    ),
    failed?.state === "failed"
      ? element("p", { class: "note fail" }, failed.error || "The computer couldn't do that.")
      : null,
    element(
      "div",
      { class: "composer" },
      box,
      element(
        "div",
        { class: "actions" },
        element("button", { class: "primary", onclick: sendBox }, "Send"),
        runs ? element("button", { onclick: () => send({ kind: "stop" }) }, "Stop") : null,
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
  // A message that is being written survives the refresh.
  const old = root.querySelector("textarea");
  const draft =
    shown.startsWith(`${at}<`) && old ? { text: old.value, focused: old === document.activeElement } : null;
  shown = text;
  const atEnd = innerHeight + scrollY >= document.body.scrollHeight - 80;
  root.replaceChildren(...nodes);
  const box = root.querySelector("textarea");
  if (draft && box) {
    box.value = draft.text;
    if (draft.focused) box.focus();
  }
  if (box && (atEnd || !draft)) scrollTo(0, document.body.scrollHeight);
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
