// @vitest-environment jsdom
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { REPEAT_HEADER } from "../../../lib/repeatedRequests.ts";
import { cloudRequest } from "../../../services/controlPlane/client.ts";
import { RotationForm } from "./RotationForm.tsx";

// Sends the same content four times: two attempts fail, the third works, and then the form is
// filled in again with the same values. The first three must share one name in the repeat header,
// while the fourth needs another, as it is a second rotation despite its equal content.
it("a rotation whose answer got lost is still the same one when it is sent again", async () => {
  const names: (string | null)[] = [];
  const statuses = [500, 500, 200, 200];
  const transport = async (_url: string | URL, init?: RequestInit) => {
    names.push(new Headers(init?.headers).get(REPEAT_HEADER));
    return new Response("{}", { status: statuses.shift() ?? 200 });
  };
  // Turns the outcome into the boolean that the form expects, so a failed request counts as false
  // instead of throwing.
  const onCreate = (body: unknown) =>
    cloudRequest("/v1/rotations", { method: "POST", body, transport }).then(
      () => true,
      () => false,
    );
  render(<RotationForm members={[{ id: "acc_1", name: "Ada" }]} onCreate={onCreate} />);
  const user = userEvent.setup();
  const press = async () => {
    // Waiting for exactly one more request keeps the presses apart and would also show a press
    // that sent nothing.
    const before = names.length;
    await user.click(await screen.findByRole("button", { name: "Create rotation" }));
    await waitFor(() => expect(names).toHaveLength(before + 1));
  };
  const write = async () => {
    await user.type(screen.getByRole("textbox", { name: "Name" }), "Platform");
    await user.click(screen.getByRole("checkbox"));
  };
  await write();
  await press();
  await press();
  await press();
  // The emptied field shows that the success has arrived. Writing sooner would add to the old
  // name, and the click would untick the person instead of choosing her.
  await waitFor(() => expect(screen.getByRole<HTMLInputElement>("textbox").value).toBe(""));
  await write();
  await press();
  expect(new Set(names.slice(0, 3)).size).toBe(1);
  expect(names[3]).not.toBe(names[0]);
});
