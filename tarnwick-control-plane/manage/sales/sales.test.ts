/*
 * Drives the sales API end to end as one signed-up user, from captured mails through deals to the
 * pipeline, the forecast and an agent's answer. The tests share Ada's team and its stored rows,
 * and nothing is cleared between them, so their order matters. The deal titled with ACME finds the
 * company that the mail test made, and the pipeline test expects a single lost deal, which holds
 * until the test after it adds three more.
 */
import { expect, test, vi } from "vitest";
import type { PipelineColumn } from "../../../src/lib/manage/sales.ts";
import { hire, startTeam } from "../../testing/team.ts";

const { ada } = await startTeam("Ada");

test("a captured mail finds or makes its contact and company once", async () => {
  const capture = (email: string) =>
    ada.json("/v1/manage/sales/capture", {
      email,
      name: "Ann Lee",
      subject: "Offer",
      excerpt: "Hello",
      direction: "received",
    });
  const company = { id: expect.any(String), name: "Acme" };
  const contact = { id: expect.any(String), name: "Ann Lee" };
  // The two mails are sent at the same time and differ in the case of the address, so this covers
  // both the race and the comparison of addresses.
  const both = await Promise.all([capture("ann@mail.acme.co.uk"), capture("Ann@mail.acme.co.uk")]);
  // Either request may win the race. Sorting by created_contact, with true as 1 and false as 0,
  // puts the one that made the rows first.
  expect(both.sort((a, b) => Number(b.created_contact) - Number(a.created_contact))).toEqual([
    { contact, account: company, created_contact: true, created_account: true },
    { contact, account: company, created_contact: false, created_account: false },
  ]);
  // A new person, but mail.acme.co.uk and acme.co.uk lead to the same company, so no second one is
  // made.
  expect(await capture("bo@acme.co.uk")).toMatchObject({ created_contact: true, created_account: false });
  // An address at a public mail provider says nothing about a company, so the contact stays
  // without one.
  expect(await capture("ann@gmail.com")).toMatchObject({ account: null, created_account: false });
});

interface Deal {
  id: string;
  title: string;
  rank: number;
}
const newDeal = (title: string) => ada.json<Deal>("/v1/manage/sales/deals", { title });
const change = ({ id }: Deal, changes: object) => ada.json(`/v1/manage/sales/deals/${id}`, changes, "PATCH");
/**
 * Date.UTC carries a month beyond 11 into the next year: December (11) plus 3 gives 14, which is
 * March. The fixed 15th exists in each month, whereas 31 January plus one month would spill into
 * March.
 */
const monthFromNow = (months: number) => {
  const now = new Date();
  return new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + months, 15)).toISOString().slice(0, 10);
};

test("a deal belongs to the company in its title, with the mail that was logged there", async () => {
  const deal = await newDeal("New website for ACME, phase 2");
  expect(await ada.json(`/v1/manage/sales/deals/${deal.id}`)).toMatchObject({
    account_name: "Acme",
    contact: { email: expect.stringContaining("@") },
    activity: expect.arrayContaining([expect.objectContaining({ kind: "email" })]),
  });
  // The name must stand in the title as a word of its own; "Acme" at the start of a longer word
  // doesn't count.
  expect(await newDeal("Acmeology course")).toMatchObject({ account_name: null });
});

test("pipeline and forecast agree with the deals", async () => {
  const [open, won, lost, late] = [
    await newDeal("open"),
    await newDeal("won"),
    await newDeal("lost"),
    await newDeal("late"),
  ];
  await change(open, { amount: 1000, close_date: monthFromNow(1) });
  await change(open, { stage: "proposal" });
  // The close date lies beyond the two months asked for below. The 300 are still expected in the
  // first of them, because a won deal counts when it was won and not when it was planned.
  await change(won, { amount: 300, close_date: monthFromNow(3) });
  await change(won, { stage: "won" });
  await change(lost, { amount: 9999, close_date: monthFromNow(1) });
  await ada.json(`/v1/manage/sales/deals/${lost.id}/move`, { stage: "lost", rank: 1, lost_reason: "Price" });
  await change(late, { amount: 50, close_date: monthFromNow(-2) });

  const { columns } = await ada.json<{ columns: { stage: string }[] }>("/v1/manage/sales/pipeline?mine=true");
  const columnOf = (stage: string) => columns.find((column) => column.stage === stage);
  // An open proposal counts half: 1000 gives 500 weighted. The deals array must match in length
  // too, so a second proposal of Ada's would fail this.
  expect(columnOf("proposal")).toMatchObject({ amount: 1000, weighted: 500, deals: [{ title: "open" }] });
  expect(columnOf("lost")).toMatchObject({ weighted: 0, deals: [{ lost_reason: "Price" }] });
  // The first month is the current one. The lost 9999 were due in the second, yet its best case is
  // 1000, so lost deals drop out; the late deal shows up under overdue instead of in a month.
  expect(await ada.json("/v1/manage/sales/forecast?months=2")).toMatchObject({
    months: [
      { won: 300, weighted: 0, best_case: 300, deals: 1 },
      { won: 0, weighted: 500, best_case: 1000, deals: 1 },
    ],
    overdue: [{ title: "late" }],
  });
});

test("of closed deals the pipeline brings the last ones, wherever they were put, and counts the others", async () => {
  for (const title of ["a", "b", "c"]) {
    const deal = await newDeal(title);
    // Rank decides the place in the column, not which deals are brought: c is put at the top and a
    // and b far down, while the order of closing is a, b, c.
    const place = { stage: "lost", rank: title === "c" ? -1 : 5000, lost_reason: "Price" };
    await ada.json(`/v1/manage/sales/deals/${deal.id}/move`, place);
  }
  const lost = async (query: string) => {
    const { columns } = await ada.json<{ columns: PipelineColumn[] }>(`/v1/manage/sales/pipeline?${query}`);
    return columns.find(({ stage }) => stage === "lost");
  };
  const [short, whole] = [await lost("closed=2"), await lost("closed=1000")];
  const { deals = [], earlier } = short ?? {};
  // The last two to close are b and c. Within the column they are sorted by rank, so c with -1
  // stands before b with 5000.
  expect(deals.map(({ title }) => title)).toEqual(["c", "b"]);
  expect(earlier?.count).toBe((whole?.deals.length ?? 0) - 2);
  // Apart from the list and the count of earlier deals both columns are equal, so the totals cover
  // the deals that weren't brought as well.
  expect(short).toEqual({ ...whole, deals, earlier });
  // The returned bound can be sent back as lost_since and gives the same column again.
  expect(await lost(`lost_since=${earlier?.until}`)).toEqual(short);
});

test("an agent who is asked about a deal answers among its activities", async () => {
  const deal = await newDeal("Acme once more");
  const { id: agent_id } = await hire(ada, "Mira");
  await ada.json(`/v1/manage/sales/deals/${deal.id}/agent`, { agent_id, ask: "Draft an offer" });
  // The answer may be written after the request has returned, so the deal is read again until the
  // agent's activity stands first or the wait times out.
  await vi.waitFor(async () => {
    const { activity } = await ada.json<{ activity: object[] }>(`/v1/manage/sales/deals/${deal.id}`);
    expect(activity[0]).toMatchObject({
      kind: "agent",
      agent_id,
      body: expect.stringContaining("Draft an offer"),
    });
  });
});
