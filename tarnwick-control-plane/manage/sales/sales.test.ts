import { afterAll, beforeAll, expect, test } from "vitest";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../testing/testControlPlane.ts";

let cloud: TestControlPlane;
let ada: TestAccount;
beforeAll(async () => {
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
});
afterAll(() => cloud.close());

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
  const both = await Promise.all([capture("ann@mail.acme.co.uk"), capture("Ann@mail.acme.co.uk")]);
  expect(both.sort((a, b) => Number(b.created_contact) - Number(a.created_contact))).toEqual([
    { contact, account: company, created_contact: true, created_account: true },
    { contact, account: company, created_contact: false, created_account: false },
  ]);
  expect(await capture("bo@acme.co.uk")).toMatchObject({ created_contact: true, created_account: false });
  expect(await capture("ann@gmail.com")).toMatchObject({ account: null, created_account: false });
});
