import { expect, test } from "vitest";
import { withoutAnnouncement, withoutCodeFence } from "./modelText.ts";

test.each([
  ["feat: add a table", "feat: add a table"],
  ["```\nfeat: add a table\n```", "feat: add a table"],
  ["Here is the commit message:\n\n```text\nfeat: add a table\n\n- one\n```", "feat: add a table\n\n- one"],
  ["Sure! Here's a message for this diff:\n\nfeat: add a table", "feat: add a table"],
  ["docs: tell how to start\n\n- Show it:\n```sh\nnpm start\n```", null],
])("the title is the first thing that is left of %j", (answer, title) => {
  expect(withoutCodeFence(withoutAnnouncement(answer))).toBe(title ?? answer);
});
