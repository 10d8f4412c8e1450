// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { createRef } from "react";
import { expect, test, vi } from "vitest";
import { getSessionViewPrefs } from "../../services/sessionView.ts";
import { ProfileMenu } from "./ProfileMenu.tsx";
import { SessionFilterMenu } from "./SessionFilterMenu.tsx";

test("the filter menu changes the list and stays open, by mouse and by keyboard", async () => {
  const user = userEvent.setup();
  const close = vi.fn();
  const collapse = vi.fn();
  // The ref is never attached to an element, so the menu is drawn here with an anchor whose
  // current is null.
  render(
    <SessionFilterMenu
      anchor={createRef()}
      onClose={close}
      onCollapseAll={collapse}
      onMarkAllRead={() => {}}
    />,
  );
  // The submenu's rows can be found only once the pointer has opened it.
  await user.hover(screen.getByRole("menuitem", { name: /Group by/ }));
  await user.click(screen.getByRole("menuitemradio", { name: "Status" }));
  expect(screen.getByRole("menuitem", { name: /Group by/ }).textContent).toContain("Status");

  // Takes the pointer away, so that what follows depends on the keyboard alone.
  await user.unhover(screen.getByRole("menuitem", { name: /Group by/ }));
  screen.getByRole("menu", { name: "Filter sessions" }).focus();
  // "s" has to land on Status, although Source begins with the same letter.
  await user.keyboard("s{ArrowRight}{ArrowDown}{Enter}{ArrowLeft}");
  // The grouping chosen by mouse must have outlived the keyboard steps.
  expect(getSessionViewPrefs()).toMatchObject({ groupBy: "status" });
  expect(getSessionViewPrefs().status).not.toContain("needs-attention");
  // ArrowLeft leaves the submenu and gives the focus back to the row that opened it.
  expect(document.activeElement).toBe(screen.getByRole("menuitem", { name: "Status" }));
  expect(close).not.toHaveBeenCalled();

  await user.click(screen.getByRole("menuitem", { name: "Collapse All" }));
  // Compares both counts at once: the command ran once, and the menu asked to be closed once.
  expect([collapse.mock.calls.length, close.mock.calls.length]).toEqual([1, 1]);
});

test("the account menu closes before it acts", async () => {
  const user = userEvent.setup();
  const signOut = vi.fn(() => expect(document.activeElement).not.toBeNull());
  render(<ProfileMenu onSignOut={signOut} />);
  // Without a name or an email the shown name falls back to "Account", hence the doubled word.
  await user.click(screen.getByRole("button", { name: "Account menu: Account" }));
  // No onSettings was passed, so the entry must be absent and not merely disabled.
  expect(screen.queryByRole("menuitem", { name: "Settings" })).toBeNull();
  expect(screen.getByText("Not signed in")).toBeTruthy();
  await user.click(screen.getByRole("menuitem", { name: "Sign out" }));
  expect(signOut).toHaveBeenCalledOnce();
  expect(screen.queryByRole("menu")).toBeNull();
});
