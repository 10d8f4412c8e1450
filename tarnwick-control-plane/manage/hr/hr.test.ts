/*
 * Drives the HR routes as three members of one workspace: Ada acts as HR, Bob becomes Mia's
 * manager, and Mia asks for time off. The tests share one control plane and build on each other:
 * the profile and holidays saved in the first are still in force later, and Bob's decisions depend
 * on being Mia's manager. They therefore have to run in this order, with the ending of Bob's
 * access near the end. The table of day counts calls countWorkingDays directly, and the last test
 * writes rows straight to the database.
 */
import { expect, test, vi } from "vitest";
import { startTeam } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";
import { countWorkingDays } from "./workingDays.ts";

const { cloud, ada, bob, mia } = await startTeam("Ada", "Bob", "Mia");

const HR = "/v1/manage/hr";
/**
 * Dates are built from the current year because the balance route reports on that year.
 */
const year = new Date().getUTCFullYear();
/** The first Monday of a month of this year. */
function mondayOf(month: number): Date {
  // Months count from 1 here and from 0 in Date.UTC. The loop moves on by six days at most.
  const day = new Date(Date.UTC(year, month - 1, 1));
  while (day.getUTCDay() !== 1) day.setUTCDate(day.getUTCDate() + 1);
  return day;
}
/**
 * A UTC day has exactly 86,400,000 milliseconds, with no clock change to shift the date.
 */
const after = (day: Date, days: number) =>
  new Date(day.getTime() + days * 86_400_000).toISOString().slice(0, 10);

// 2026-12-21 is a Monday: five weekdays less the holiday on Friday the 25th make 4. In the last
// case only 2027 counts, which leaves Friday the 1st, Monday the 4th and Tuesday the 5th, so 3.
test.each([
  ["a week with its weekend", "2026-12-21", "2026-12-27", null, undefined, 4],
  ["half a day", "2026-12-21", "2026-12-21", "am", undefined, 0.5],
  ["what lies in the next year", "2026-12-28", "2027-01-05", null, 2027, 3],
] as const)("%s", (_name, starts_on, ends_on, half_day, inYear, days) => {
  const holidays = new Set(["2026-12-25"]);
  expect(countWorkingDays({ starts_on, ends_on, half_day }, holidays, inYear)).toBe(days);
});

test("time off is decided by the manager or HR, counted without holidays, and given back", async () => {
  // Six vacation days keep the allowance small enough for the requests below to run into it.
  const profile = { title: "Engineer", department: "", location: "Ghent", vacation_days: "6" };
  const form = { ...profile, person: mia.account.id, manager: bob.account.id };
  expect((await bob.page("/dashboard/people", form)).status).toBe(403);
  expect((await ada.page("/dashboard/people", form)).status).toBe(302);
  expect(await ada.json(`${HR}/people?q=engin`)).toMatchObject({
    people: [{ name: "Mia", location: "Ghent", manager_user_id: bob.account.id }],
  });
  // Whoever had the page open before finds both there, and what they typed still in the form.
  const read = JSON.stringify({
    title: "",
    department: "",
    location: "",
    manager_id: null,
    vacation_days: 25,
  });
  // `read` holds the empty profile from before Ada's save, while the stored title is Engineer by
  // now, so the differing title is a conflict and not a silent overwrite.
  const late = await ada.page("/dashboard/people", { ...form, title: "Boss", read });
  expect(late.status).toBe(409);
  expect(await late.text()).toMatch(/meanwhile: Engineer · Ghent · manager: Bob[\s\S]*value="Boss"/);

  // The holiday falls on the Tuesday of the week that Mia asks for below.
  const monday = mondayOf(6);
  const holidays = [{ date: after(monday, 1), name: "Founding day" }];
  expect((await mia.request(`${HR}/settings`, { holidays }, "PUT")).status).toBe(403);
  await ada.json(`${HR}/settings`, { holidays }, "PUT");
  // Somebody whose page was open before adds another one.
  const added = { date: `${year}-01-01`, name: "New Year" };
  // The list read was empty, so New Year is an addition and Founding day, stored meanwhile, has to
  // survive.
  await ada.json(`${HR}/settings`, { holidays: [added], read: { holidays: [] } }, "PUT");
  expect(await ada.json(`${HR}/settings`)).toMatchObject({ holidays: [added, ...holidays] });
  const ask = (from: Date, days: number, half_day: string | null = null) =>
    mia.request(`${HR}/leave`, {
      type: "vacation",
      starts_on: after(from, 0),
      ends_on: after(from, days),
      half_day,
    });
  const leftOf = async () => (await mia.json(`${HR}/leave/balance`)).vacation_left;
  // Monday to Sunday has five weekdays, less the Tuesday holiday: 4 days. They are taken off while
  // the request is still pending, so 6 - 4 leaves 2.
  const { id } = await (await ask(monday, 6)).json();
  expect(await leftOf()).toBe(2);
  // The Monday is already part of the pending week.
  expect((await ask(monday, 0)).status).toBe(409);
  // Monday to Wednesday would need 3 days with 2 left.
  expect(await (await ask(mondayOf(9), 2)).json()).toMatchObject({
    detail: `Of your vacation in ${year}, 2 days are left.`,
  });
  // Morning and afternoon of one day are two requests of 0.5 each, and don't collide.
  expect((await ask(mondayOf(9), 0, "am")).status).toBe(201);
  expect((await ask(mondayOf(9), 0, "pm")).status).toBe(201);

  // Mia may see her own request, so she gets 403 and not 404.
  expect((await mia.request(`${HR}/leave/${id}/decide`, { approve: true })).status).toBe(403);
  // Latest start first: the two half days in September come before the week in June.
  expect(await bob.json(`${HR}/leave?scope=team`)).toMatchObject({
    leave: [{}, {}, { name: "Mia", days: 4 }],
  });
  await bob.json(`${HR}/leave/${id}/decide`, { approve: true });
  await mia.json(`${HR}/leave/${id}/cancel`, {});
  // From June on, HR has to agree.
  await ada.request(`${HR}/leave/${id}/decide`, { approve: true });
  // The week is given back and the two half days stay: 6 - 1 = 5. The answer to Ada's decision
  // isn't checked, because a cancellation that took effect at once leaves her nothing to decide
  // and gives 409.
  expect(await leftOf()).toBe(5);
});

test("who falls ill on vacation reports it, and gets these days back", async () => {
  const read = async () => mia.json<{ vacation_left: number; sick_used: number }>(`${HR}/leave/balance`);
  const before = await read();
  // Offsets count from the first Monday of September. What is accepted gets approved at once,
  // since only approved sickness gives vacation days back.
  const request = async (type: string, from: number, to: number) => {
    const answer = await mia.request(`${HR}/leave`, {
      type,
      starts_on: after(mondayOf(9), from),
      ends_on: after(mondayOf(9), to),
    });
    const { id } = await answer.json();
    if (answer.ok) await ada.json(`${HR}/leave/${id}/decide`, { approve: true });
    return answer.status;
  };
  // Vacation covers Monday to Wednesday, sickness Tuesday to Thursday. Two of the three vacation
  // days come back, so the balance falls by 1 while 3 sick days are added.
  expect(await request("vacation", 14, 16)).toBe(201);
  expect(await request("sick", 15, 17)).toBe(201);
  expect(await read()).toMatchObject({
    vacation_left: before.vacation_left - 1,
    sick_used: before.sick_used + 3,
  });
  // The exception works one way: vacation can't be put on a sick day, nor sickness on sickness.
  expect(await request("vacation", 17, 17)).toBe(409);
  expect(await request("sick", 15, 15)).toBe(409);
});

test("time off that has begun is cancelled by HR only", async () => {
  // 364 days are 52 whole weeks, so this is again a Monday, and one that has passed whenever the
  // test runs.
  const begun = after(mondayOf(1), -364);
  const leave = { type: "sick", starts_on: begun, ends_on: begun };
  const { id } = await mia.json(`${HR}/leave`, leave);
  await bob.json(`${HR}/leave/${id}/decide`, { approve: true });
  await mia.json(`${HR}/leave/${id}/cancel`, {});
  const read = async () =>
    (await mia.json<{ leave: { id: string; status: string }[] }>(`${HR}/leave`)).leave.at(-1);
  // The list is newest first, so the last entry is this oldest one. It is pending again because HR
  // has yet to agree.
  expect(await read()).toMatchObject({ id, status: "pending" });
  // While a cancellation is open the manager is no decider, and the request looks to Bob as if it
  // didn't exist.
  expect((await bob.request(`${HR}/leave/${id}/decide`, { approve: true })).status).toBe(404);
  // Declining the cancellation puts the time off back to approved.
  await ada.json(`${HR}/leave/${id}/decide`, { approve: false });
  expect(await read()).toMatchObject({ status: "approved" });
});

test("of a checklist, IT gets its share as issues, also when it has its first project later", async () => {
  const checklist = { kind: "offboarding", subject_user_id: mia.account.id, starts_on: "2026-03-01" };
  expect((await bob.request(`${HR}/checklists`, checklist)).status).toBe(403);
  await ada.json(`${HR}/checklists`, checklist);
  // The project is created after the checklist, so its issues have to be filed for items that were
  // already waiting.
  await ada.json("/v1/manage/it/projects", { key: "OPS", name: "Operations" });
  const countNotices = async (who: TestAccount) => {
    const { items } = await who.json<{ items: { body: string }[] }>("/v1/notifications");
    return items.filter(({ body }) => body === "Offboarding: Mia").length;
  };
  // Ada started the checklist and isn't told; Bob, as Mia's manager, gets a single notice.
  expect([await countNotices(ada), await countNotices(bob)]).toEqual([0, 1]);
  const read = () =>
    bob.json<{ checklists: { id: string; items: Record<string, string>[] }[] }>(`${HR}/checklists`);
  const [{ id, items } = { id: "", items: [] }] = (await read()).checklists;
  const title = "Close the accounts";
  const item = items.find((item) => item.title === title);
  expect(item).toMatchObject({ owner: "it", due_on: "2026-02-27", done: false });
  expect(items.find(({ owner }) => owner === "manager")?.assignee_user_id).toBe(bob.account.id);
  // Closing the accounts is the second IT item of the offboarding template, hence number 2.
  expect(await ada.json(`/v1/manage/it/issues/${item?.it_issue_id}`)).toMatchObject({
    key: "OPS-2",
    title: `${title}: Mia`,
  });
  // The link works both ways in time: finishing the issue ticks the item, and reopening it clears
  // the tick.
  const doneAfter = async (status: string) => {
    await ada.json(`/v1/manage/it/issues/${item?.it_issue_id}`, { status }, "PATCH");
    return (await read()).checklists[0]?.items.find((item) => item.title === title)?.done;
  };
  expect([await doneAfter("done"), await doneAfter("todo")]).toEqual([true, false]);
  // Each item is sent twice. With done=true the second call changes nothing, whereas a plain
  // toggle would open the item again. The finished checklist then drops out of the default list.
  for (const { id: itemId } of [...items, ...items])
    await bob.json(`${HR}/checklists/${id}/items/${itemId}/toggle?done=true`, {});
  expect(await read()).toEqual({ checklists: [] });
});

test("whoever has left gets no part of a checklist", async () => {
  await ada.page("/dashboard/end-access", { person: bob.account.id });
  await ada.json(`${HR}/checklists`, { kind: "onboarding", subject_user_id: mia.account.id });
  const { checklists } = await ada.json<{ checklists: { items: Record<string, string>[] }[] }>(
    `${HR}/checklists`,
  );
  const items = checklists[0]?.items.filter(({ owner }) => owner === "manager");
  // Bob is still entered as Mia's manager but has left, so these items fall to Ada, who started
  // the checklist. Comparing sets shows that no other assignee is among them.
  expect(new Set(items?.map(({ assignee_user_id }) => assignee_user_id))).toEqual(new Set([ada.account.id]));
});

test("a list of requests asks the database no more often when it is long", async () => {
  const { db } = cloud.services;
  const all = vi.spyOn(db, "all");
  const get = vi.spyOn(db, "get");
  // Counts the reads behind one request for each scope, with the counters cleared first.
  const countQuestions = async () => {
    all.mockClear();
    get.mockClear();
    for (const scope of ["all", "team", "mine"]) await ada.json(`${HR}/leave?scope=${scope}`);
    return all.mock.calls.length + get.mock.calls.length;
  };
  const before = await countQuestions();
  const added = 20;
  // One query per row would add at least 20 reads, which the limit below would catch. Ada reads
  // rows that belong to Bob.
  for (let n = 0; n < added; n++)
    db.run(
      `INSERT INTO hr_leave (id, tenant_id, account_id, type, starts_on, ends_on, note, status)
       VALUES (?, ?, ?, 'other', '2020-01-01', '2020-01-01', '', 'approved')`,
      `long-${n}`,
      bob.account.tenantId,
      bob.account.id,
    );
  // Others may ask it something meanwhile.
  expect((await countQuestions()) - before).toBeLessThan(added);
  // The spies sit on the shared db object, so its own methods are put back.
  vi.restoreAllMocks();
});
