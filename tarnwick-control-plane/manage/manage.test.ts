/*
 * Runs issue creation and the capture of sales mails against one control plane that is started
 * before the tests and closed after them. Both tests share its data, and the first expects its
 * project to be the only one in the workspace.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";

let cloud: TestControlPlane;
let ada: TestAccount;
let bob: TestAccount;
beforeAll(async () => {
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
  // Passing Ada puts Bob into her workspace. Without that he couldn't see her project or collide
  // with its key.
  bob = await cloud.signUp("Bob", ada);
});
afterAll(() => cloud.close());

test("issues are numbered by project, and made of messages only by those who may read them", async () => {
  const project = await ada.json("/v1/manage/it/projects", { key: "ops", name: "Operations" });
  expect(project).toMatchObject({ key: "OPS", archived: false });
  expect((await bob.request("/v1/manage/it/projects", { key: "OPS", name: "Again" })).status).toBe(409);
  expect(await bob.json("/v1/manage/it/projects")).toEqual({ projects: [project] });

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
  const { from_message_id: _, ...plain } = issue;
  expect(await bob.json("/v1/manage/it/issues", plain)).toMatchObject({ key: "OPS-2", rank: 2000 });
});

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
  // The two captures run at the same time and differ only in the capital A, so they must agree on
  // one contact and one company.
  const both = await Promise.all([capture("ann@mail.acme.co.uk"), capture("Ann@mail.acme.co.uk")]);
  // Either request may be the one that creates the records. Sorting puts that one first, so the
  // result doesn't depend on who wins.
  expect(both.sort((a, b) => Number(b.created_contact) - Number(a.created_contact))).toEqual([
    { contact, account: company, created_contact: true, created_account: true },
    { contact, account: company, created_contact: false, created_account: false },
  ]);
  // The address lacks the "mail." part but belongs to the same company, so only the contact is
  // new.
  expect(await capture("bo@acme.co.uk")).toMatchObject({ created_contact: true, created_account: false });
  // A public mail provider says nothing about an employer, so the contact gets no company.
  expect(await capture("ann@gmail.com")).toMatchObject({ account: null, created_account: false });
});
