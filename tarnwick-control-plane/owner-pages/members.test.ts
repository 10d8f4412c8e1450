/*
 * Runs one control plane for a whole team and checks over HTTP what remains and what stops when
 * access ends, a password changes or two pages save the same settings. The tests share that server
 * and its owner Ada, so they depend on what earlier ones left behind; the later ones sign up
 * people of their own instead of using Bob again. Within a test the order counts: things are first
 * set going, then access ends, then each is looked at.
 */
import { once } from "node:events";
import { request } from "node:http";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import type { CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import type { DesignAsset } from "../../src/lib/design/records.ts";
import { rolesOf } from "../rights/roles.ts";
import { uploadToDrive } from "../testing/drive.ts";
import { createGitClient, httpAddress } from "../testing/gitClient.ts";
import { openLive } from "../testing/liveClient.ts";
import { startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";
import { cookieOf, submit } from "../testing/visitor.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");

/**
 * Sends no cookie, so each call is a new sign-in and leaves those that exist alone.
 */
const signIn = async (who: string, password = "correct horse") =>
  submit(cloud.url, "/auth/sign-in", { email: `${who}@example.com`, password });

test("whoever leaves is out at once, with all that runs for them, and what they made stays", async () => {
  const client = createGitClient();
  const { slug } = await bob.json<{ slug: string }>("/v1/core/repos", {
    name: "work",
    visibility: "internal",
  });
  await client.git("", "clone", "-q", httpAddress(cloud, bob, slug), "work");
  await client.push("work", "main", { "a.txt": "one\n" });
  const repo_url = `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}`;
  // The long wait keeps the run going until access ends; a finished run would prove nothing.
  const task = { prompt: "run `echo begun`, then wait 600 seconds", mode: "remote", repo_url };
  const { id } = await bob.json<{ id: string }>("/v1/agent/sessions", task);
  const runFor = (who: TestAccount) => who.json<CloudRunRecord>(`/v1/agent/sessions/${id}`);
  // The run starts in its own time, so this waits for the first tool call before anything else is
  // built on it.
  await expect.poll(async () => (await runFor(bob)).steps?.map(({ step }) => step)).toContain("tool_call");
  // Not awaited here: the text is complete only when the stream closes, which is what ending the
  // access has to bring about.
  const steps = (await bob.request(`/v1/agent/sessions/${id}/events`)).text();
  const live = await openLive((await bob.json<{ url: string }>("/v1/spaces/live/ticket", {})).url);
  const channel = await bob.json<{ id: string }>("/v1/spaces/channels", { name: "plans" });
  await bob.json(`/v1/spaces/channels/${channel.id}/messages`, { body: "Remember me" });

  const folder = await ada.json<{ id: string }>("/v1/drive/folders", {
    name: "Team",
    visibility: "workspace",
  });
  // Bob's file lies in Ada's folder, and the laptop and the alert below name him too. Later steps
  // change all three, to show that a reference to somebody who left doesn't block an edit.
  const file = await uploadToDrive(bob, { name: "bobs.txt", folder_id: folder.id }, "text");
  await ada.json("/v1/manage/it/assets", { tag: "LAP-1", name: "Laptop" });
  const { assets } = await ada.json<{ assets: { id: string }[] }>("/v1/manage/it/assets");
  const laptop = `/v1/manage/it/assets/${assets[0]?.id}`;
  await ada.json(laptop, { assigned_user_id: bob.account.id }, "PATCH");

  const rule = {
    name: "Errors",
    source: "log",
    query: {},
    comparator: "gt",
    threshold: 5,
    window_minutes: 5,
  };
  const alert = {
    ...rule,
    severity: "high",
    schedule_id: null,
    notify_user_ids: [bob.account.id],
    enabled: true,
  };
  await ada.json("/v1/manage/observability/alerts", alert);

  // Due at midnight on the first of January, so it stays enabled without getting in the way of the
  // test.
  const nightly = { name: "Nightly", prompt: "Look", trigger: "schedule", cron: "0 0 1 1 *", repo_url };
  await bob.json("/v1/automations", nightly);
  const notes = await uploadToDrive(ada, { name: "adas.txt", folder_id: folder.id }, "text");
  // The file is Ada's but the link is Bob's, so its end shows that links go with whoever gave them
  // out.
  const { url: bobsLink } = await bob.json<{ url: string }>(`/v1/drive/files/${notes.id}/links`, {});
  // At 40 MiB the film is far from sent after the single read below, so the download is still
  // under way when access ends.
  const film = await uploadToDrive(ada, { name: "film", folder_id: folder.id }, "x".repeat(40 * 1024 * 1024));
  const { url: filmUrl } = await bob.json<{ url: string }>(`/v1/files/${film.id}/download`);
  const download = (await fetch(filmUrl)).body?.getReader();
  await download?.read();
  // A push that never comes to its end.
  const headers = { authorization: `Bearer ${bob.apiToken}`, "transfer-encoding": "chunked" };
  const push = request(`${repo_url}.git/git-receive-pack`, { method: "POST", headers });
  // Sends the headers alone. As `end` isn't called, the server goes on waiting for a body.
  push.flushHeaders();
  // Listens before access ends, or the reply could come while nobody waits for it.
  const pushEnded = once(push, "response").then(([reply]) => text(reply));

  const person = { person: bob.account.id };
  // The two refusals come first, while Bob can still ask: a member gets 403, and the owner can't
  // end her own access.
  expect((await bob.page("/dashboard/end-access", person)).status, "members end nobody's access").toBe(403);
  expect((await ada.page("/dashboard/end-access", { person: ada.account.id })).status).toBe(404);
  expect((await ada.page("/dashboard/end-access", person)).status).toBe(302);

  expect(await live.closed).toBe(4401);
  // The stream closes without the closing note, though the run's record does hold it, as is
  // checked further down.
  expect(await steps, "nothing is told after that").not.toContain("This ended");
  expect((await fetch(bobsLink)).status).toBe(404);
  // A download that came to its proper end would leave the loop and fail the test; only one that
  // breaks off makes `read` reject.
  const readOn = async () => {
    while (!(await download?.read())?.done);
  };
  expect(await pushEnded).toBe("");
  // The request was never ended, so its connection is dropped by hand.
  push.destroy();
  await expect(readOn()).rejects.toThrow();
  // The API token is refused here and the browser's cookie in the next line: both kinds of sign-in
  // have to end.
  expect((await bob.request("/v1/spaces/channels")).status).toBe(401);
  expect((await submit(cloud.url, "/dashboard/revoke", {}, bob.cookie)).status).toBe(401);
  // The address still belongs to an account, so the owner is offered its return instead of a
  // second one.
  const invited = await ada.page("/dashboard/invite", { email: bob.account.email });
  expect(await invited.text()).toContain("Let them back in");
  await expect(client.git("work", "fetch")).rejects.toThrow();
  // The password is right, hence 403: it is the access that is missing.
  expect((await signIn("bob")).status).toBe(403);
  expect(await runFor(ada)).toMatchObject({ state: "failed" });
  expect(JSON.stringify((await runFor(ada)).steps)).toContain("This ended with Bob's access.");
  // Follow-ups by the team are allowed first, so that the 409 below comes from Bob's absence and
  // not from this setting.
  const settings = { team_follow_ups: true, cloud_spend_limit_usd: null };
  await ada.json("/v1/org/cloud-settings", settings, "PUT");
  const goOn = await ada.request(`/v1/agent/sessions/${id}/messages`, { content: "Go on" });
  expect([goOn.status, (await runFor(ada)).state], "nobody could do that work").toEqual([409, "failed"]);
  const { messages } = await ada.json<{ messages: object[] }>("/v1/spaces/search?q=remember");
  expect(messages).toMatchObject([{ author: "Bob", body: "Remember me" }]);
  await client.git("", "clone", "-q", httpAddress(cloud, ada, slug), "copy");

  // Deleting goes by the file's id, restoring by that of its document. Afterwards Ada can still
  // download Bob's file and make a link to it.
  await ada.request(`/v1/drive/files/${file.id}`, undefined, "DELETE");
  await ada.json(`/v1/drive/trash/${file.doc_id}/restore`, undefined, "POST");
  expect((await ada.request(`/v1/files/${file.id}/download`)).status).toBe(200);
  const { url } = await ada.json<{ url: string }>(`/v1/drive/files/${file.id}/links`, {});
  expect((await fetch(url)).status).toBe(200);
  await ada.json(laptop, { status: "repair" }, "PATCH");
  const { alerts } = await ada.json<{ alerts: { id: string }[] }>("/v1/manage/observability/alerts");
  // The alert goes back as it was listed, with only `enabled` changed.
  await ada.json(`/v1/manage/observability/alerts/${alerts[0]?.id}`, { ...alerts[0], enabled: false }, "PUT");

  await ada.page("/dashboard/restore-access", person);
  expect((await signIn("bob")).status).toBe(302);
  // Restoring opens the way for new sign-ins only: Bob's earlier token stays refused although his
  // password works again.
  expect((await bob.request("/v1/spaces/channels")).status, "old sign-ins stay ended").toBe(401);
  expect((await fetch(bobsLink)).status, "as do the addresses that were given out").toBe(404);
  // No condition is needed as this test makes the only automation. Were the row gone, `enabled`
  // would be undefined and the check would fail too.
  const { enabled } = cloud.services.db.get<{ enabled: number }>("SELECT enabled FROM automations") ?? {};
  expect(enabled, "and what ran by itself").toBe(0);
  client.remove();
});

test("people change their own password, and set a new one by the owner's link", async () => {
  const eve = await cloud.signUp("Eve", ada);
  const change = (password: string, new_password: string) =>
    eve.page("/auth/password", { password, new_password });
  // A wrong password must change nothing, so the token is tried right after it.
  expect((await change("wrong", "new password")).status).toBe(403);
  expect((await eve.request("/v1/modules")).status).toBe(200);
  const live = await openLive((await eve.json<{ url: string }>("/v1/spaces/live/ticket", {})).url);
  // The right one ends the token and the live connection, while the browser that made the change
  // stays signed in.
  expect((await change("correct horse", "new password")).status).toBe(302);
  expect(await live.closed).toBe(4401);
  expect((await eve.request("/v1/modules")).status, "other sign-ins end").toBe(401);
  expect((await eve.page("/dashboard")).status).toBe(200);
  expect((await signIn("eve")).status).toBe(403);

  const person = { person: eve.account.id };
  expect((await eve.page("/dashboard/password-link", person)).status).toBe(403);
  const page = await (await ada.page("/dashboard/password-link", person)).text();
  const link = /new-password\?link=([\w-]+)/.exec(page)?.[1] ?? "";
  // Both requests carry the same link and go out together, so a check made apart from its use
  // would let both through. Which one wins isn't fixed, hence the sorting: one 302, one 410.
  const set = () => submit(cloud.url, "/auth/new-password", { link, new_password: "a third one" });
  const both = await Promise.all([set(), set()]);
  expect(both.map(({ status }) => status).sort(), "the link works once").toEqual([302, 410]);
  expect((await signIn("eve", "a third one")).status).toBe(302);
  // The reply that won also signs in: its cookie alone opens the dashboard.
  const joined = both.find(({ status }) => status === 302) as Response;
  expect((await fetch(`${cloud.url}/dashboard`, { headers: { cookie: cookieOf(joined) } })).status).toBe(200);
});

test("those who stay can put in order what somebody has left behind", async () => {
  const mia = await cloud.signUp("Mia", ada);
  const folder = await mia.json<{ id: string }>("/v1/drive/folders", {
    name: "Old",
    visibility: "workspace",
  });
  // Never shared, unlike the board and the dashboard below, so it has to stay closed even to the
  // owner.
  const secret = await mia.json<{ id: string }>("/v1/docs", { title: "Diary" });
  const board = await mia.json<{ id: string }>("/v1/design/boards", { template_id: "blank" });
  await mia.json(`/v1/design/boards/${board.id}`, { visibility: "workspace" }, "PATCH");
  const dashboard = { title: "Numbers", template: "overview" };
  const { id } = await mia.json<{ id: string }>("/v1/manage/dashboards", dashboard);
  await mia.json(`/v1/manage/dashboards/${id}`, { shared: true }, "PATCH");
  const hour = 3600_000;
  // Between one and two hours from now, so both meetings are still to come when Mia leaves.
  const times = {
    starts_at: new Date(Date.now() + hour),
    ends_at: new Date(Date.now() + 2 * hour),
    tz: "UTC",
  };
  const recurrence = { freq: "daily", interval: 1 };
  // Zoe is invited by address before she has an account; the sign-up below gives her that address.
  // The other meeting has only a guest from outside, so no colleague is left to take care of it.
  const meeting = { ...times, title: "Standup", attendees: ["zoe@example.com"], recurrence };
  const { id: standup } = await mia.json<{ id: string }>("/v1/calendar/events", meeting);
  const visit = { ...times, title: "Offer", attendees: ["client@outside.example"] };
  await mia.json("/v1/calendar/events", visit);
  const zoe = await cloud.signUp("Zoe", ada);
  const talk = await zoe.json<{ id: string }>("/v1/spaces/dms", { user_ids: [mia.account.id] });
  const write = () => zoe.request(`/v1/spaces/channels/${talk.id}/messages`, { body: "Are you there?" });
  const cancel = () => zoe.request(`/v1/calendar/events/${standup}`, undefined, "DELETE");
  // The state before, for comparison: Zoe can write to Mia, but can't cancel a meeting that is
  // Mia's.
  expect([(await write()).status, (await cancel()).status]).toEqual([201, 403]);

  const open = { name: "Mia's", visibility: "internal" };
  const repository = await mia.json<{ id: string }>("/v1/core/repos", open);
  const prompt = { name: "Greeting", body: "Hello", shared: true };
  const item = await mia.json<{ id: string }>("/v1/chat-library", { kind: "prompt", ...prompt });
  const drawing = { tool: "generate", text: "a house" };
  const { assets } = await mia.json<{ assets: DesignAsset[] }>("/v1/design/studio/run", drawing);
  const picture = `/v1/design/assets/${assets[0]?.id}`;
  await mia.json(picture, { visibility: "workspace" }, "PATCH");

  await ada.page("/dashboard/end-access", { person: mia.account.id });
  // Now it is the other way round: there is nobody to write to, and an attendee may cancel the
  // meeting.
  expect([(await write()).status, (await cancel()).status]).toEqual([409, 204]);
  await ada.json(`/v1/core/repos/${repository.id}`, { visibility: "private" }, "PATCH");
  // `read` carries the prompt as Ada saw it, next to the changed one.
  await ada.json(`/v1/chat-library/${item.id}`, { ...prompt, shared: false, read: prompt }, "PATCH");
  await ada.json(picture, { visibility: "private" }, "PATCH");
  // Making the things private shows whose they are now: Ada still reaches the repository and the
  // picture, Zoe no longer does.
  for (const [who, status] of [
    [ada, 200],
    [zoe, 404],
  ] as const) {
    const paths = [`/v1/core/repos/${repository.id}`, `/v1/files/${assets[0]?.file_id}/download`];
    const replies = await Promise.all(paths.map((path) => who.request(path)));
    expect(replies.map((reply) => reply.status)).toEqual([status, status]);
  }
  await ada.json(`/v1/drive/folders/${folder.id}`, { name: "New" }, "PATCH");
  await ada.json(`/v1/design/boards/${board.id}`, { visibility: "private" }, "PATCH");
  await ada.json(`/v1/manage/dashboards/${id}`, { title: "Figures" }, "PATCH");
  expect((await ada.request(`/v1/docs/${secret.id}`)).status, "nobody else's before, nor now").toBe(404);
  // Three hours take in both meetings. Only the offer is listed, since Zoe cancelled the other,
  // and Ada is its organizer now.
  const today = `start=${new Date().toISOString()}&end=${new Date(Date.now() + 3 * hour).toISOString()}`;
  const { events } = await ada.json<{ events: object[] }>(`/v1/calendar/events?${today}`);
  expect(events).toMatchObject([{ title: "Offer", organizer: true }]);
  const { items } = await ada.json<{ items: object[] }>("/v1/notifications");
  // The newest notice comes first, so this is the one about Mia; it names the meeting that still
  // needs somebody.
  expect(items[0]).toMatchObject({ title: "Mia has left", body: expect.stringContaining("Offer") });
  const { former } = await zoe.json<{ former: object[] }>("/v1/spaces/people");
  expect(former).toContainEqual({ id: mia.account.id, name: "Mia" });
});

test("an older page of the owner's takes nothing back that was decided on another one", async () => {
  const [bob, eve] = [await cloud.signUp("Rob", ada), await cloud.signUp("Eva", ada)];
  // Loaded once and kept: every save below sends what this page showed, however much has changed
  // since.
  const text = await (await ada.page("/dashboard")).text();
  // The page has several forms with a field named `read`, so the search starts at the form's own
  // action. The value is JSON inside an attribute, so its quotes have to be turned back.
  const shownIn = (action: string) => {
    const form = text.slice(text.indexOf(`action="/dashboard/${action}"`));
    return (/name="read" value="([^"]*)"/.exec(form)?.[1] ?? "").replaceAll("&quot;", '"');
  };
  const save = (action: string, fields: Record<string, string>) => ada.page(`/dashboard/${action}`, fields);

  await save("roles", { read: shownIn("roles"), manager: bob.account.id });
  // This save names no manager, but neither did the page it was read from, so Rob keeps the role
  // given one step before.
  await save("roles", { read: shownIn("roles"), hr: eve.account.id });
  const { db } = cloud.services;
  expect([rolesOf(db, bob.account.id), rolesOf(db, eve.account.id)]).toEqual([["manager"], ["hr"]]);

  await save("mcp-policy", {
    read: shownIn("mcp-policy"),
    managed: "on",
    allow_custom: "on",
    blocked: "jira",
  });
  // An unticked box isn't sent at all. As `managed` was off on the old page as well, its absence
  // is no change and it stays on; "linear" joins "jira" instead of replacing it.
  await save("mcp-policy", { read: shownIn("mcp-policy"), allow_custom: "on", blocked: "linear" });
  expect(await ada.json("/v1/mcp/policy")).toMatchObject({ managed: true, blocked: ["jira", "linear"] });
});
