/** People ask for help by mail and on the help page; a real mailbox takes and sends it. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { type ParsedMail, simpleParser } from "mailparser";
import type { SendMailOptions } from "nodemailer";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { deliver } from "../../../../system/testing/deliverMail.ts";
import {
  createCertificate,
  type ImapServer,
  PASSWORD,
  startImapServer,
  startSmtpServer,
} from "../../../../system/testing/mailServers.ts";
import { hire, listTasksOf } from "../../../testing/team.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../../testing/testControlPlane.ts";

/**
 * The tests share all of this and run in order. The first one publishes the VPN article that the
 * help page and the agent's answer need later, and it expects its own request to be OPS-1.
 */
let folder: string;
let imap: ImapServer;
let smtp: Awaited<ReturnType<typeof startSmtpServer>>;
let cloud: TestControlPlane;
let ada: TestAccount;
let project: string;
let settings: Record<string, unknown>;

// The order matters: both mail servers need the certificate, and the control plane needs their
// ports.
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), "desk-"));
  const certificate = createCertificate(folder);
  smtp = await startSmtpServer(certificate);
  imap = await startImapServer(folder, certificate);
  cloud = await startTestControlPlane({
    mail: {
      address: "help@example.com",
      user: "tester",
      password: PASSWORD,
      smtp: { host: "localhost", port: smtp.port },
      imap: { host: "localhost", port: imap.port },
    },
  });
  ada = await cloud.signUp("Ada");
  ({ id: project = "" } = await ada.json<{ id?: string }>("/v1/manage/it/projects", {
    key: "OPS",
    name: "Operations",
  }));
  const desk = `/v1/manage/it/projects/${project}/desk`;
  // The working hours and response times go back as they were read, so the tests change nothing
  // but what they name.
  const { sla, hours } = await ada.json(desk);
  const changes = { enabled: true, portal: true, allowed_domains: ["partner.example"] };
  // Kept for the test with the agent, which sends the same settings again with a first responder.
  settings = await ada.json(desk, { first_responder_agent_id: null, sla, hours, ...changes }, "PUT");
  await look();
  // The first look into the mailbox has to leave its row before a test delivers anything.
  await vi.waitFor(() => expect(cloud.services.db.get("SELECT 1 FROM mailboxes")).toBeDefined());
});
// The question marks let this run when the setup failed halfway. The control plane closes before
// the servers it talks to.
afterAll(async () => {
  await cloud?.close();
  await Promise.all([imap?.stop(), smtp?.stop()]);
  rmSync(folder, { recursive: true, force: true });
});

/** As a restart of the control plane: it looks into the mailbox at once. */
async function look(): Promise<void> {
  // Without this a test would have to wait for the next regular look.
  await cloud.services.mail.pause();
  cloud.services.mail.begin();
}

async function arrive(mail: SendMailOptions & { from: string }): Promise<void> {
  const domain = mail.from.split("@")[1];
  const headers = { "authentication-results": `mx.example.com; dmarc=pass header.from=${domain}` };
  await deliver(imap.maildir, { to: "help+ops@example.com", headers, ...mail });
  await look();
}

/**
 * Just the fields that the helpers and tests read by name; toMatchObject checks further ones.
 */
interface Issue {
  id: string;
  key: string;
  title: string;
  comments: { body: string; email_state: string | null }[];
}
/**
 * The board serves to find the id by title, then the issue is read on its own for its comments and
 * details. Titles must therefore differ between tests.
 */
async function findIssue(title: string): Promise<Issue | undefined> {
  const { columns } = await ada.json<{ columns: { issues: Issue[] }[] }>(
    `/v1/manage/it/projects/${project}/board`,
  );
  const found = columns.flatMap(({ issues }) => issues).find((issue) => issue.title === title);
  return found && ada.json<Issue>(`/v1/manage/it/issues/${found.id}`);
}
/**
 * Mail is taken in the background, so this asks until the issue is there. The failure thrown by
 * expect.fail is what makes waitFor try again.
 */
const issueCalled = (title: string) =>
  vi.waitFor(async () => (await findIssue(title)) ?? expect.fail(`no issue ${title}`));

/**
 * Several mails may have gone to one address, so the text has to tell the wanted one from the
 * others. What has arrived is parsed anew at each try.
 */
const mailTo = (address: string, text: string): Promise<ParsedMail> =>
  vi.waitFor(async () => {
    const parsed = await Promise.all(
      smtp.received.filter(({ to }) => to.includes(address)).map(({ raw }) => simpleParser(raw)),
    );
    return parsed.find((mail) => mail.text?.includes(text)) ?? expect.fail(`no mail with ${text}`);
  });

test("a request by mail is answered by mail, and the answer to that comes back", async () => {
  const article = { title: "Set up the VPN", body: "Install the client first." };
  await ada.json(`/v1/manage/it/projects/${project}/articles`, article);
  const list = () =>
    ada.json<{ articles: { id: string; public_url?: string }[] }>(
      `/v1/manage/it/projects/${project}/articles`,
    );
  // Published, because the receipt is expected to carry its public address.
  await ada.json(`/v1/manage/it/articles/${(await list()).articles[0]?.id}`, { published: true }, "PATCH");
  expect(settings).toMatchObject({ address: "help+ops@example.com", can_edit: true });

  await arrive({
    from: "ann@partner.example",
    subject: "VPN drops",
    text: "How do I set it up again?",
    messageId: "<first@partner.example>",
    attachments: [{ filename: "log.txt", content: "timeout" }],
  });
  const issue = await issueCalled("VPN drops");
  expect(issue).toMatchObject({
    type: "request",
    requester_email: "ann@partner.example",
    description: "How do I set it up again?",
    sla: { responded_at: null, response_breached: false },
    files: [{ name: "log.txt", status: "clean" }],
  });
  const receipt = await mailTo("ann@partner.example", "has arrived as OPS-1");
  // The receipt belongs to the requester's own thread: it names the message that it answers.
  expect(receipt).toMatchObject({ subject: "Re: VPN drops", inReplyTo: "<first@partner.example>" });
  expect(receipt.text).toContain((await list()).articles[0]?.public_url);

  const comments = `/v1/manage/it/issues/${issue.id}/comments`;
  // An internal comment comes first, so that the answer can be checked for not containing it.
  await ada.json(comments, { body: "Only for us" });
  // SMTP code 451 is a passing refusal. The answer is turned down once and has to arrive through
  // the job.
  smtp.refusals.push(451);
  await ada.json(comments, { body: "Try the new client.", public: true });
  const answer = await mailTo("ann@partner.example", "Try the new client.");
  expect(answer.text).not.toContain("Only for us");
  // The subject is a different one on purpose: the reply address alone leads to the issue. The
  // quoted part below the first sentence should not end up in the comment.
  const reply = {
    from: "ann@partner.example",
    to: answer.replyTo?.text,
    subject: "Something else",
    text: "That helped.\n\nOn Mon, Mar 3, 2025 at 9:00 AM Tarnwick <help@example.com> wrote:\n> Try the new client.",
    messageId: "<second@partner.example>",
  };
  await arrive(reply);
  // The same message id again, as after a crash, must not add a second comment. The third mail has
  // an id of its own and does count.
  await arrive(reply);
  await arrive({ ...reply, messageId: "<third@partner.example>", text: "Thanks!" });
  await vi.waitFor(async () => {
    const { comments } = await issueCalled("VPN drops");
    // The lengths of arrays are compared too, so a doubled "That helped." would fail here.
    expect(comments).toMatchObject([
      { body: "Only for us", email_state: null },
      { body: "Try the new client.", email_state: "sent" },
      { body: "That helped.", source: "email" },
      { body: "Thanks!" },
    ]);
  });
  // The public answer counts as the response, which was still null when the request came in.
  expect(await issueCalled("VPN drops")).toMatchObject({ sla: { responded_at: expect.any(String) } });
});

// The mail has no plain text, so the description must come from its page. The attached page has
// the same type but must stay a file.
test("a page with files beside it becomes a request with its text", async () => {
  await arrive({
    from: "ann@partner.example",
    subject: "Only a page",
    html: "<p>The screen <b>flickers</b>.</p>",
    attachments: [{ filename: "screen.html", content: "<p>log</p>" }],
  });
  expect(await issueCalled("Only a page")).toMatchObject({
    description: expect.stringContaining("The screen flickers."),
    files: [{ name: "screen.html" }],
  });
});

test("managers hear of an answer once whoever worked on the request has left", async () => {
  // Dan joins Ada's workspace, so the request can be assigned to him.
  const dan = await cloud.signUp("Dan", ada);
  await arrive({ from: "ann@partner.example", subject: "Lost key", text: "Help" });
  const { id, key } = await issueCalled("Lost key");
  await ada.json(`/v1/manage/it/issues/${id}`, { assignee_user_id: dan.account.id }, "PATCH");
  // The request was given to Dan before his access ends, so tellWorkers finds no member for the
  // assignee and turns to the managers, here Ada.
  await ada.page("/dashboard/end-access", { person: dan.account.id });
  const { replyTo } = await mailTo("ann@partner.example", `has arrived as ${key}`);
  await arrive({ from: "ann@partner.example", to: replyTo?.text, subject: "Re", text: "Found it" });
  await vi.waitFor(async () => {
    const { items } = await ada.json<{ items: { title: string }[] }>("/v1/notifications");
    expect(items.map(({ title }) => title)).toContain(`New answer: ${key}`);
  });
});

test("machines, strangers and forged senders are left alone", async () => {
  // In order: an automatic reply, a domain that isn't allowed, a sender without a dmarc result,
  // and a reply address whose token belongs to no issue.
  const refused: (SendMailOptions & { from: string })[] = [
    { from: "ann@partner.example", headers: { "auto-submitted": "auto-replied" } },
    { from: "eve@elsewhere.example" },
    { from: "ada@example.com", headers: { "authentication-results": "mx.example.com; spf=none" } },
    { from: "ann@partner.example", to: "help+ops.0123456789@example.com" },
  ];
  for (const mail of refused) await arrive({ subject: "Let me in", ...mail });
  // A good mail goes last. Once it is an issue the ones before it have been looked at, so not
  // finding "Let me in" proves something.
  await arrive({ from: "ada@example.com", subject: "The last one" });
  await issueCalled("The last one");
  expect(await findIssue("Let me in")).toBeUndefined();
  // The desk tells its owner why the mail that nobody vouched for wasn't taken.
  expect(await ada.json(`/v1/manage/it/projects/${project}/desk`)).toMatchObject({
    unread: expect.stringContaining("ada@example.com"),
  });
});

test("on the help page a request counts once its sender has confirmed it by mail", async () => {
  const page = `${cloud.url}/v1/help/help+ops`;
  // Part of a word is enough for the search.
  expect(await (await fetch(`${page}?q=vp`)).text()).toContain("Set up the VPN");
  expect((await fetch(`${cloud.url}/v1/help/help+other`)).status).toBe(404);
  // Sends a form as a browser would, with the origin of the page it stands on.
  const send = (to: string, fields: Record<string, string> = {}, origin = cloud.url) =>
    fetch(to, { method: "POST", headers: { origin }, body: new URLSearchParams(fields) });
  const ask = (email: string) => send(page, { email, title: "<b>Screen</b>", text: "It flickers" });
  // A form on another site can't post here.
  expect((await send(page, {}, "https://elsewhere.example")).status).toBe(403);
  // 12 characters × 2000 = 24,000, or 23,999 once trimmed, which is above the limit of 20,000.
  const log = "It stopped. ".repeat(2000);
  const tooLong = await (await send(page, { email: "bo@partner.example", title: "Log", text: log })).text();
  expect(tooLong, "it says so, and nothing of it is lost").toMatch(/The details are too long/);
  expect(tooLong).toContain(log);
  // The mail server is busy for a moment, once it has taken the receipt of the test before.
  await mailTo("ada@example.com", "has arrived as");
  // Refused once, so the link has to come through a later try of its job.
  smtp.refusals.push(451);
  const [known, unknown] = await Promise.all(["bo@partner.example", "eve@elsewhere.example"].map(ask));
  const [one, other] = [await known?.text(), await unknown?.text()];
  // Apart from the address typed in, both pages must be equal, or the answer would tell who may
  // write to the desk.
  expect(one?.replace("bo@partner.example", "")).toBe(other?.replace("eve@elsewhere.example", ""));

  const link = /http\S+/.exec((await mailTo("bo@partner.example", "Open this link")).text ?? "")?.[0] ?? "";
  // Typed markup is shown as text.
  expect(await (await fetch(link)).text()).toContain("&lt;b&gt;Screen&lt;/b&gt;");
  // Opening the link files nothing yet; posting to it does, and just once.
  expect(await findIssue("<b>Screen</b>")).toBeUndefined();
  expect(await (await send(link)).text()).toContain("OPS-");
  expect((await send(link)).status).toBe(404);
  expect(await issueCalled("<b>Screen</b>")).toMatchObject({ requester_email: "bo@partner.example" });
  // The address that may not ask got no mail, though its page looked the same.
  expect(smtp.received.filter(({ to }) => to.includes("eve@elsewhere.example"))).toEqual([]);
});

test("an agent answers first; the requester gets the answer once a person has approved it", async () => {
  // The agent's results need approval, so its task stops before the requester hears anything.
  const { id: agent } = await hire(ada, "Mira", { review_required: true });
  const path = `/v1/manage/it/projects/${project}/desk`;
  // The settings are sent as a whole, with the agent as the one change.
  await ada.json(path, { ...settings, first_responder_agent_id: agent }, "PUT");
  await arrive({ from: "cleo@partner.example", subject: "Where is the VPN client?", text: "I need it." });
  const issue = await issueCalled("Where is the VPN client?");
  const task = await vi.waitFor(async () => {
    const waiting = (await listTasksOf(ada)).find(({ status }) => status === "in_review");
    return waiting ?? expect.fail("nothing to review");
  });
  expect(issue).toMatchObject({ agent_id: agent, comments: [] });
  await ada.json(`/v1/run/tasks/${task.id}/review`, { decision: "approve" });
  // The article that fits was there to read.
  await mailTo("cleo@partner.example", "Install the client first.");
  // The mail can arrive a moment before its state is stored, so the comment is waited for as well.
  await vi.waitFor(async () => {
    const { comments } = await issueCalled("Where is the VPN client?");
    expect(comments).toMatchObject([{ agent_id: agent, public: true, email_state: "sent" }]);
  });
});

test("without a mailbox nothing looks as if it were sent or read", async () => {
  // A control plane of its own, started without mail settings. The shared cleanup doesn't know it,
  // so this test closes it.
  const other = await startTestControlPlane();
  try {
    const bob = await other.signUp("Bob");
    const { id } = await bob.json("/v1/manage/it/projects", { key: "OPS", name: "Operations" });
    const path = `/v1/manage/it/projects/${id}/desk`;
    const desk = await bob.json(path);
    expect(desk).toMatchObject({ enabled: false, address: "", has_mailbox: false });
    // All else goes back as it was read, so the refusal is about enabling the desk.
    const refusal = await bob.request(path, { ...desk, enabled: true }, "PUT");
    expect([refusal.status, await refusal.text()]).toEqual([409, expect.stringContaining("/docs/team#mail")]);
  } finally {
    await other.close();
  }
});
