/*
 * Sends requests to the finance routes as signed-up accounts and checks statuses and replies. The
 * tests cover who may decide about a request, how requests add up against budgets and in the
 * summary, and what the list of all spend leaves out. Each test starts with an account of its own,
 * and colleagues join by being signed up with that account. Within a test the order of calls
 * matters, because later expectations build on the requests and decisions made before them.
 */
import { expect, test } from "vitest";
import type { SpendList } from "../../../src/lib/manage/finance.ts";
import { setRoles } from "../../rights/roles.ts";
import { startTeam } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

const { cloud } = await startTeam();

const FINANCE = "/v1/manage/finance";
/**
 * By default a request of 10 without budget or dates, which therefore counts in the current month.
 * The given fields override these.
 */
const ask = (who: TestAccount, fields: object) =>
  who.json<{ id: string; over_budget: boolean }>(`${FINANCE}/requests`, {
    kind: "expense",
    title: "Train",
    vendor: "",
    amount: 10,
    budget_id: null,
    spent_on: null,
    ...fields,
  });
/**
 * Returns only the status, so that refusals can be compared like successes.
 */
const decide = async (who: TestAccount, { id }: { id: string }, decision = "approve", note = "") =>
  (await who.request(`${FINANCE}/requests/${id}/decide`, { decision, note })).status;
const pay = async (who: TestAccount, { id }: { id: string }) =>
  (await who.request(`${FINANCE}/requests/${id}/pay`, {})).status;
const waitingFor = async (who: TestAccount) =>
  (await who.json<{ requests: { title: string }[] }>(`${FINANCE}/requests?scope=to_approve`)).requests.map(
    ({ title }) => title,
  );

test("nobody approves their own request unless they are the only one who can", async () => {
  const ada = await cloud.signUp("Ada");
  const bob = await cloud.signUp("Bob", ada);
  const own = await ask(ada, { title: "Ada's" });
  // Nobody else can approve yet, so Ada's own request waits for herself.
  expect(await waitingFor(ada)).toEqual(["Ada's"]);

  // From here there are two approvers, and each may decide only about the other's request.
  setRoles(cloud.services.db, bob.account.id, ["manager"]);
  const bobs = await ask(bob, { title: "Bob's" });
  expect(await waitingFor(ada)).toEqual(["Bob's"]);
  expect(await decide(ada, own)).toBe(403);
  expect(await decide(bob, bobs)).toBe(403);
  expect(await decide(bob, own)).toBe(200);
  // Bob may decide about this request, but it is approved already, so the change of status is what
  // fails.
  expect(await decide(bob, own, "reject")).toBe(409);

  setRoles(cloud.services.db, bob.account.id, []);
  // Without the role Bob still sees his own request, which is why the answer is 403 and not 404.
  expect(await decide(bob, bobs)).toBe(403);
  expect(await decide(ada, bobs, "reject", "Too dear")).toBe(200);
  expect(await bob.json(`${FINANCE}/requests`)).toMatchObject({
    requests: [{ status: "rejected", decision_note: "Too dear" }],
  });
  // Ada is the only approver again, so her own request is hers to decide.
  expect(await ask(ada, { title: "Alone" }).then((request) => decide(ada, request))).toBe(200);
});

test("budgets and the summary agree with the requests of their month", async () => {
  const eve = await cloud.signUp("Eve");
  const mia = await cloud.signUp("Mia", eve);
  await eve.json(`${FINANCE}/budgets`, { name: "Travel", amount: 50 });
  // Differs from the first only in case, so it raises the existing budget to 100 and leaves its
  // name as "Travel".
  await eve.json(`${FINANCE}/budgets`, { name: "travel", amount: 100 });
  // Claims that there was no budget when the writer looked, which conflicts with the one stored.
  const unseen = { name: "Travel", amount: 20, read: { amount: null } };
  expect((await eve.request(`${FINANCE}/budgets`, unseen)).status).toBe(409);
  const names = await mia.json<{ budgets: { id: string }[] }>(`${FINANCE}/budgets`);
  // Mia has no finance role. The exact comparison would fail if amounts came along with the names.
  expect(names).toEqual({ budgets: [{ id: expect.any(String), name: "Travel" }] });
  const budget_id = names.budgets[0]?.id;

  const first = await ask(mia, { amount: 70.1, budget_id });
  const second = await ask(mia, { amount: 0.2, budget_id });
  // Its due date puts it into January 2020, so its 99 doesn't add to the other requests against
  // this budget.
  const long = await ask(mia, { amount: 99, budget_id, kind: "bill", due_on: "2020-01-31" });
  expect([first, second, long].map(({ over_budget }) => over_budget)).toEqual([false, false, false]);
  // 70.1, 0.2 and 30 make 100.3, just above the budget of 100.
  const over = await ask(mia, { amount: 30, budget_id });
  expect(over.over_budget).toBe(true);
  // The oldest come first. Earlier requests stay within the budget because each is measured only
  // with those made before it.
  const { requests } = await eve.json<{ requests: object[] }>(`${FINANCE}/requests?scope=to_approve`);
  expect(requests, "only the one that is too much").toMatchObject([
    ...[first, second, long].map(({ id }) => ({ id, over_budget: false })),
    { requester: "Mia", over_budget: true },
  ]);
  // Has no budget and so ends up under "No budget" in the summary.
  await ask(mia, { amount: 7 }).then((request) => decide(eve, request));
  for (const request of [first, second, long]) await decide(eve, request);
  // Still pending, so even somebody with the finance role can't pay it. The next line fails
  // because of the role instead.
  expect(await pay(eve, over)).toBe(409);
  expect(await pay(mia, first)).toBe(403);
  expect(await pay(eve, first)).toBe(200);

  // 70.1 is paid and 0.2 approved, and both count as spent. The bill of 2020 is missing here, and
  // the 30 is only pending.
  expect(await eve.json(`${FINANCE}/budgets`)).toMatchObject({
    budgets: [{ amount: 100, spent: 70.3, pending: 30, remaining: 29.7, used_pct: 70 }],
  });
  const summary = await eve.json<{ to_pay: { overdue: boolean }[] }>(`${FINANCE}/summary`);
  expect(summary).toMatchObject({
    spent_this_month: 77.3,
    pending_approvals: 1,
    by_category: [
      { category: "Travel", amount: 70.3 },
      { category: "No budget", amount: 7 },
    ],
  });
  // Three approved requests are unpaid: 0.2, 7 and the bill. Only the bill has a due date, and
  // that has passed.
  expect(summary.to_pay.map(({ overdue }) => overdue).sort()).toEqual([false, false, true]);
  for (const path of ["summary", "requests?scope=all"]) {
    expect((await mia.request(`${FINANCE}/${path}`)).status).toBe(403);
  }
});

test("all spend comes with its newest, and with earlier requests that are open", async () => {
  const kim = await cloud.signUp("Kim");
  const asked = [];
  for (const title of ["open", "settled", "new", "newest"]) asked.push(await ask(kim, { title }));
  // Kim is alone and may reject her own requests. The first one stays pending and thus open.
  for (const request of asked.slice(1)) await decide(kim, request, "reject");
  const list = async (newest: number) => {
    const query = `scope=all&newest=${newest}`;
    const reply = await kim.json<SpendList>(`${FINANCE}/requests?${query}`);
    return [reply.requests.map(({ title }) => title), reply.earlier];
  };
  // With two newest, "open" is added because it is pending, while "settled" is left out and
  // counted as the one earlier request. With three, all four are listed and none remains.
  expect(await list(2)).toEqual([["newest", "new", "open"], 1]);
  expect(await list(3)).toEqual([["newest", "new", "settled", "open"], 0]);
});
