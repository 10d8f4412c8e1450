// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { accountFromLogin } from "../../services/account.ts";
import { ChatPage } from "./ChatPage.tsx";

it("keeps what is being written with its chat; what was begun before there was one goes on in the first", async () => {
  Element.prototype.scrollIntoView = () => {};
  accountFromLogin({ access_token: "t" }, { email: "ada@example.com" });
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ChatPage />
    </QueryClientProvider>,
  );
  const user = userEvent.setup();
  // Looked up again on each call: the composer is mounted anew when its draft's name changes, and
  // an element kept from before would be detached.
  const field = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Message" });
  const startAnother = () => user.click(screen.getByRole("button", { name: "New chat" }));
  await user.type(field(), "For the first");
  await startAnother();
  // Typed while no chat existed, the text now belongs to the chat just made.
  expect(field().value).toBe("For the first");
  const title = screen.getByRole("textbox", { name: "Chat title" });
  // The list's button is found by this title further down.
  await user.clear(title);
  await user.type(title, "First");

  // The second chat must start empty, without taking the first one's text along.
  await startAnother();
  expect(field().value).toBe("");
  await user.type(field(), "For the second");
  await user.click(screen.getByRole("button", { name: "First" }));
  expect(field().value).toBe("For the first");
});
