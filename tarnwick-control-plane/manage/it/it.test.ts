/*
 * Checks the IT projects, boards, sprints and issue history over HTTP, with Ada and Bob as two
 * members of one workspace. The tests run in turn against one control plane and its database, so
 * each makes a project with a key of its own. The first test compares the complete project list,
 * which holds only while no other project exists, so it has to stay first. After a change, the
 * board, issue or sprint is read again, so the checks cover what the server has stored.
 */
import { expect, test } from "vitest";
import type { BoardColumn } from "../../../src/lib/manage/it.ts";
import { startTeam } from "../../testing/team.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");

test("issues are numbered by project, and made of messages only by those who may read them", async () => {
  const project = await ada.json("/v1/manage/it/projects", { key: "ops", name: "Operations" });
  expect(project).toMatchObject({ key: "OPS", archived: false });
  // The key was stored in capitals and is unique in the workspace, so "OPS" from Bob collides with
  // the "ops" Ada sent.
  expect((await bob.request("/v1/manage/it/projects", { key: "OPS", name: "Again" })).status).toBe(409);
  expect(await bob.json("/v1/manage/it/projects")).toEqual({ projects: [project] });

  // Bob isn't added to this private channel, which is why the same issue body works for Ada and
  // gives him a 404 below.
  const channel = await ada.json("/v1/spaces/channels", { name: "incidents", private: true });
  const message = await ada.json(`/v1/spaces/channels/${channel.id}/messages`, { body: "The mail is down" });
  const issue = { project_id: project.id, title: "Mail", from_message_id: message.id };
  expect(await ada.json("/v1/manage/it/issues", issue)).toMatchObject({
    key: "OPS-1",
    status: "todo",
    rank: 1000,
    description: expect.stringMatching(/^From Ada in #incidents, [\d-]+:\n\nThe mail is down$/),
  });
  expect((await bob.request("/v1/manage/it/issues", issue)).status).toBe(404);
  // Without the message the body is acceptable from Bob too. He gets OPS-2 and rank 2000, so the
  // refused attempt has used up neither a number nor a place.
  const { from_message_id: _, ...plain } = issue;
  expect(await bob.json("/v1/manage/it/issues", plain)).toMatchObject({ key: "OPS-2", rank: 2000 });
});

interface Issue {
  id: string;
  key: string;
  rank: number;
}
interface BoardReply {
  columns: BoardColumn[];
}
interface Board {
  columns: { status: string; issues: Issue[] }[];
}
const newProject = async (key: string) =>
  (await ada.json<{ id: string }>("/v1/manage/it/projects", { key, name: key })).id;
const newIssue = (project_id: string, title: string) =>
  ada.json<Issue>("/v1/manage/it/issues", { project_id, title });

test("a card that is put between the same two again and again stays where it is put", async () => {
  const project = await newProject("RANK");
  const issues = [];
  for (const title of ["a", "b", "c"]) issues.push(await newIssue(project, title));
  const column = async () => {
    const { columns } = await ada.json<Board>(`/v1/manage/it/projects/${project}/board`);
    return columns.find(({ status }) => status === "todo")?.issues ?? [];
  };
  // The gap halves each round: from ranks 1000 and 2000 the card goes to 1500, then 1250, then
  // 1125. After some 53 halvings no floating-point number is left between the two neighbours, so
  // 70 rounds also cover the point where a midpoint alone can't keep the order.
  for (let round = 0; round < 70; round++) {
    const [first, second, third] = await column();
    const rank = ((first?.rank ?? 0) + (second?.rank ?? 0)) / 2;
    await ada.json(`/v1/manage/it/issues/${third?.id}/move`, { status: "todo", rank });
    // The moved card is now second, and the former second is the third that moves in the next
    // round. That keeps the pressure on the same spot, right below the first card.
    expect((await column()).map(({ id }) => id)).toEqual([first?.id, third?.id, second?.id]);
  }
});

test("a card lands where a window shows the spot, also when others have just made room there", async () => {
  const project = await newProject("SPOT");
  for (let n = 0; n < 12; n++) await newIssue(project, `Job ${n}`);
  const column = async () => {
    const { columns } = await ada.json<Board>(`/v1/manage/it/projects/${project}/board`);
    return columns[0]?.issues ?? [];
  };
  // Takes the first two cards of the list as the neighbours, so a caller chooses the spot by
  // slicing. The rank comes from the cards as they were read, which may be out of date. The ids of
  // both neighbours go along, so the spot is still named when the ranks have changed since.
  const put = (card: Issue | undefined, [above, below]: Issue[]) => {
    const rank = ((above?.rank ?? 0) + (below?.rank ?? 0)) / 2;
    const body = { status: "todo", rank, above: above?.id, below: below?.id };
    return ada.json(`/v1/manage/it/issues/${card?.id}/move`, body);
  };
  // Ten rounds of moving the last card between the first two shrink the gap from 1000 to about 1
  // if nothing is respaced. The column then reads Job 0, Job 2 to Job 11, Job 1.
  for (let round = 0; round < 10; round++) {
    const cards = await column();
    await put(cards.at(-1), cards);
  }
  const shown = await column();
  // These moves work from one snapshot that isn't read again, like a window that hasn't refreshed.
  // Two cards go between shown[0] and shown[1], then a third goes between shown[3] and shown[4]
  // with the ranks from before.
  for (const place of [-1, -2]) await put(shown.at(place), shown);
  await put(shown.at(-3), shown.slice(3));
  const now = (await column()).map(({ id }) => id);
  // The two cards put in near the top push the later ones down by two, so shown[3] is now at index
  // 5. The third card must follow it at 6, with shown[4] at 7.
  expect(now.slice(5, 8)).toEqual([shown[3], shown.at(-3), shown[4]].map((card) => card?.id));
});

test("of what is done the board brings what was finished last, wherever it was put", async () => {
  const project = await newProject("DONE");
  for (let n = 0; n < 103; n++) await newIssue(project, `Job ${n}`);
  // Gives each issue a closing time of its own, one second apart in the order of their numbers.
  // Job 0 has number 1 and so was closed first, Job 102 last.
  cloud.services.db.run(
    "UPDATE it_issues SET status = 'done', closed_at = datetime(number, 'unixepoch') WHERE project_id = ?",
    project,
  );
  const done = async (query = "") => {
    const { columns } = await ada.json<BoardReply>(`/v1/manage/it/projects/${project}/board${query}`);
    return columns.at(-1);
  };
  // Of 103 cards the default view brings the 100 closed last, Job 3 to Job 102. Three are left for
  // `earlier`.
  const newest = await done();
  expect(newest?.issues.map(({ title }) => title)).toEqual(
    Array.from({ length: 100 }, (_, n) => `Job ${n + 3}`),
  );
  // With 102 asked for, only Job 0 stays behind, so the column begins with Job 1 and counts one
  // earlier card.
  const more = await done("?done=102");
  expect([more?.issues[0]?.title, more?.earlier?.count]).toEqual(["Job 1", 1]);
  // Asking for more than there are brings all 103, and `earlier` is then absent rather than a
  // count of zero.
  const whole = await done("?done=600");
  expect([whole?.issues.length, whole?.earlier]).toEqual([103, undefined]);

  // In the view of a new sprint the column is empty: its first card gets the rank of the very first one.
  const { id } = await newIssue(project, "Just now");
  // Rank 1000 puts the card at the top of the column although it was closed last. A view that took
  // the end of the column instead of the latest closing times would miss it.
  await ada.json(`/v1/manage/it/issues/${id}/move`, { status: "done", rank: 1000 });
  expect((await done())?.issues[0]?.id).toBe(id);
  // `done_since` fixes the lower limit in place of a number of cards. The new card therefore joins
  // the 100 from before, making 101, and doesn't push Job 3 out. The earlier part stays the same
  // as well.
  const open = await done(`?done_since=${newest?.earlier?.until}`);
  expect(open?.issues.map((issue) => issue.id)).toEqual([
    id,
    ...(newest?.issues.map((card) => card.id) ?? []),
  ]);
  expect(open?.earlier).toEqual(newest?.earlier);

  // `whole` was read before the last card was added, and its first card is Job 0, the one closed
  // longest ago.
  const [first] = whole?.issues ?? [];
  // The issue is already done, so it has to leave that status before it can be closed anew.
  // Afterwards it counts among the latest and stands at the end of the column.
  for (const status of ["cancelled", "done"])
    await ada.json(`/v1/manage/it/issues/${first?.id}`, { status }, "PATCH");
  expect((await done())?.issues.at(-1)?.title).toBe("Job 0");
});

test("a sprint is run by managers, and hands on what is unfinished", async () => {
  const project = await newProject("RUN");
  const path = `/v1/manage/it/projects/${project}`;
  expect((await bob.request(`${path}/sprints`, { name: "Mine" })).status).toBe(403);
  // The awaits run one after the other, so Sprint 2 is the newer one. The list further down,
  // newest first, depends on that.
  const [first, next] = [
    await ada.json(`${path}/sprints`, { name: "Sprint 1", goal: "Fewer alarms" }),
    await ada.json(`${path}/sprints`, { name: "Sprint 2" }),
  ];
  const [done, open, cancelled] = [
    await newIssue(project, "done"),
    await newIssue(project, "open"),
    await newIssue(project, "cancelled"),
  ];
  const change = (issue: Issue, changes: object) =>
    ada.json(`/v1/manage/it/issues/${issue.id}`, changes, "PATCH");
  for (const issue of [done, open, cancelled]) await change(issue, { sprint_id: first.id });
  await change(done, { status: "done" });
  await change(cancelled, { status: "cancelled" });

  await ada.json(`/v1/manage/it/sprints/${first.id}/start`, {});
  // Sprint 1 is running, and a project can have only one active sprint.
  expect((await ada.request(`/v1/manage/it/sprints/${next.id}/start`, {})).status).toBe(409);
  const { sprints } = await ada.json<{ sprints: object[] }>(`${path}/sprints`);
  // The cancelled issue is in neither count, so three assigned issues give 2, of which 1 is done.
  expect(sprints).toMatchObject([
    { name: "Sprint 2", state: "planned" },
    { name: "Sprint 1", state: "active", issues: 2, done: 1, ends_on: expect.stringMatching(/^\d{4}-/) },
  ]);
  await ada.json(`/v1/manage/it/sprints/${first.id}/complete`, { move_to: next.id });
  const sprintOf = async ({ id }: Issue) => (await ada.json(`/v1/manage/it/issues/${id}`)).sprint_id;
  // Only the open issue moves on. The done and the cancelled one stay with the sprint in which
  // they ended.
  expect(await Promise.all([done, open, cancelled].map(sprintOf))).toEqual([first.id, next.id, first.id]);
});

test("a sprint that was completed by a slip goes on with its issues", async () => {
  const project = await newProject("SLIP");
  const path = `/v1/manage/it/projects/${project}/sprints`;
  const plan = async (name: string) => (await ada.json<{ id: string }>(path, { name })).id;
  const [first, second] = [await plan("Sprint 1"), await plan("Sprint 2")];
  const issues = await Promise.all(["done", "open", "moved"].map((title) => newIssue(project, title)));
  const [done, , moved] = issues as [Issue, Issue, Issue];
  const change = (issue: Issue, changes: object) =>
    ada.json(`/v1/manage/it/issues/${issue.id}`, changes, "PATCH");
  for (const issue of issues) await change(issue, { sprint_id: first });
  await change(done, { status: "done" });
  // Sends the same body for each action, though only completing reads `move_to`; null sends
  // unfinished issues to the backlog. The bare response is returned because the test looks at
  // refusals too.
  const run = (sprint: string, what: string) =>
    ada.request(`/v1/manage/it/sprints/${sprint}/${what}`, { move_to: null });
  await run(first, "start");
  await run(first, "complete");
  // After the completion this issue is planned elsewhere by hand, so resuming the first sprint
  // must not fetch it back.
  await change(moved, { sprint_id: second });

  await run(second, "start");
  // Refused while the second sprint runs. Once that one is completed, the same call succeeds.
  expect((await run(first, "resume")).status).toBe(409);
  await run(second, "complete");
  expect((await run(first, "resume")).status).toBe(200);
  const { sprints } = await ada.json<{ sprints: object[] }>(path);
  // Newest first, so the closed second sprint leads. The resumed one has 2 issues, the done one
  // and the open one that came back from the backlog, without the one moved by hand.
  expect(sprints).toMatchObject([{ state: "closed" }, { state: "active", issues: 2, done: 1 }]);
});

test("the history tells changes with names, and who gets an issue hears of it", async () => {
  const issue = await newIssue(await newProject("LOG"), "New laptop");
  const path = `/v1/manage/it/issues/${issue.id}`;
  await ada.json(path, { assignee_user_id: bob.account.id }, "PATCH");
  await bob.json(`${path}/move`, { status: "in_progress", rank: 1000 });
  await bob.json(path, { unassign: true }, "PATCH");
  await bob.json(`${path}/comments`, { body: " Ordered. " });
  // Changes come oldest first and carry the name or label shown to people, not the stored id or
  // status. Taking the assignee away is recorded as null, and the comment has lost its outer
  // spaces.
  expect(await ada.json(path)).toMatchObject({
    activity: [
      { user_id: ada.account.id, field: "assignee", new: "Bob" },
      { user_id: bob.account.id, field: "status", new: "In progress" },
      { user_id: bob.account.id, field: "assignee", new: null },
    ],
    comments: [{ author_user_id: bob.account.id, body: "Ordered.", public: false, source: "app" }],
  });
  const { items } = await bob.json<{ items: object[] }>("/v1/notifications");
  expect(items).toContainEqual(expect.objectContaining({ title: "Ada gave you LOG-1", body: "New laptop" }));
});
