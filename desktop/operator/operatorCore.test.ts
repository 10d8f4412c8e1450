/*
 * Checks the rules of operatorCore.ts on their own, without a window, a network or a Mac. Tables
 * put accepted replies beside refused ones close to the limits, so that a shifted bound or a
 * loosened pattern shows. The last test joins both ends of the grammar: the practice model gets
 * the real system prompt, and its replies go through the same parser as those of any model.
 */
import { describe, expect, it } from "vitest";
import { readConversation } from "../../tarnwick-control-plane/practice-model/conversation.ts";
import { answerJob } from "../../tarnwick-control-plane/practice-model/jobs/index.ts";
import {
  describe as describeAction,
  isBlocked,
  isRisky,
  needsApproval,
  type OperatorMessage,
  type OperatorStep,
  parseKeys,
  parseStep,
  pruneImages,
  systemPrompt,
} from "./operatorCore.ts";

/**
 * Each reply is judged against a screenshot of 1000×500 pixels.
 */
const parse = (reply: object | string) =>
  parseStep(typeof reply === "string" ? reply : JSON.stringify(reply), 1000, 500);

describe("parseStep", () => {
  it("finds the one JSON object in its surroundings", () => {
    expect(
      parse('I will click.\n```json\n{"action":"click","x":10.4,"y":20,"why":"open"}\n``` Done'),
    ).toEqual({
      action: { type: "click", x: 10, y: 20 },
      why: "open",
      risk: "low",
    });
    // With two objects the text from the first opening to the last closing brace isn't valid JSON,
    // so neither is carried out.
    for (const reply of ["", "no action", "{", '{"action":"done"} {"action":"done"}'])
      expect(parse(reply)).toBeNull();
  });

  // The corner 1000, 500 and a dy of -5000 lie on the limits and still count. Waiting is pulled
  // into 0.5 to 10 seconds instead of being refused, and a number written as text gives the
  // default of 2.
  it.each([
    [
      { action: "click", x: 1000, y: 500 },
      { type: "click", x: 1000, y: 500 },
    ],
    [
      { action: "scroll", x: 1, y: 1, dy: -5000 },
      { type: "scroll", x: 1, y: 1, dy: -5000 },
    ],
    [
      { action: "type", text: "" },
      { type: "type", text: "" },
    ],
    [
      { action: "open_app", name: "Microsoft Word " },
      { type: "open_app", name: "Microsoft Word" },
    ],
    [
      { action: "open_url", url: "HTTPS://example.com/a" },
      { type: "open_url", url: "HTTPS://example.com/a" },
    ],
    [
      { action: "wait", seconds: 0.1 },
      { type: "wait", seconds: 0.5 },
    ],
    [
      { action: "wait", seconds: 30 },
      { type: "wait", seconds: 10 },
    ],
    [
      { action: "wait", seconds: "5" },
      { type: "wait", seconds: 2 },
    ],
    [{ action: "done" }, { type: "done", summary: "" }],
  ])("accepts %j", (reply, action) => {
    expect(parse(reply)?.action).toEqual(action);
  });

  // Several rows go one past a limit: 1001 pixels, a dy of 5001, 4001 characters. "Café" has a
  // letter outside the allowed set, "../evil" a slash, and "a+b" a first key that is no modifier.
  it.each([
    { action: "click", x: 1001, y: 0 },
    { action: "click", x: "10", y: 0 },
    { action: "right_click", x: 10 },
    { action: "scroll", x: 1, y: 1, dy: 5001 },
    { action: "type", text: "x".repeat(4001) },
    { action: "key", keys: "a+b" },
    { action: "open_app", name: "Café" },
    { action: "open_app", name: "../evil" },
    { action: "open_url", url: "file:///etc/passwd" },
    { action: "open_url", url: "https://a b" },
    { action: "ask" },
    { action: "shell", text: "rm" },
  ])("refuses %j", (reply) => {
    expect(parse(reply)).toBeNull();
  });
});

it("reads key chords", () => {
  expect(parseKeys("Cmd + Shift + T")).toEqual({ code: 17, flags: 0x100000 | 0x20000 });
  expect(parseKeys("enter")).toEqual({ code: 36, flags: 0 });
  // "cmd" alone names no key to press, and the last chord has five modifiers where four are
  // allowed.
  for (const keys of ["", "+", "a+b", "toString", "cmd", "cmd+shift+ctrl+alt+opt+k"])
    expect(parseKeys(keys)).toBeNull();
});

/**
 * The defaults raise no suspicion by themselves, so a row is risky just for what it states.
 */
const step = (action: OperatorStep["action"], why = "", risk: OperatorStep["risk"] = "low") => ({
  action,
  why,
  risk,
});
const click = { type: "click", x: 1, y: 1 } as const;

// The words match whole, so "Sign in" counts and "Signing in" doesn't. Delete alone corrects text,
// while with a modifier it may remove a file.
it.each([
  [step(click, "", "high"), true],
  [step(click, "Sign in to continue"), true],
  [step(click, "Signing in"), false],
  [step({ type: "key", keys: "cmd+return" }), true],
  [step({ type: "key", keys: "delete" }), false],
  [step({ type: "key", keys: "cmd+delete" }), true],
  [step({ type: "type", text: "a\nb" }), true],
  [step({ type: "type", text: "ab" }), false],
])("tells whether %j is risky", (candidate, risky) => {
  expect(isRisky(candidate)).toBe(risky);
  expect(needsApproval("ask_risky", candidate)).toBe(risky);
  // The same candidates show that ask_each asks and full doesn't, whatever the risk.
  expect(needsApproval("ask_each", candidate)).toBe(true);
  expect(needsApproval("full", candidate)).toBe(false);
});

it("never asks before waiting, asking or finishing", () => {
  // The reason and the risk would both call for approval, but the type of the action is looked at
  // first.
  expect(needsApproval("ask_each", step({ type: "wait", seconds: 1 }, "send", "high"))).toBe(false);
});

it("compares blocked applications by name alone", () => {
  expect(isBlocked(" mail ", ["Notes", "Mail "])).toBe(true);
  expect(isBlocked("Mailbox", ["Mail"])).toBe(false);
  // An unknown front application has an empty name, which mustn't match a blank entry in the list.
  expect(isBlocked("", [" "])).toBe(false);
  expect(systemPrompt(1, 1, ["Mail", "Notes"])).toContain("- Never act in: Mail, Notes.");
  expect(systemPrompt(1, 1, [])).not.toContain("Never act in");
});

it("shortens typed text for the person", () => {
  expect(describeAction({ type: "type", text: "x".repeat(60) })).toBe(`Type “${"x".repeat(60)}”`);
  // 61 characters are one too many, so 57 stay and the ellipsis follows; 60 pass unchanged.
  expect(describeAction({ type: "type", text: "x".repeat(61) })).toBe(`Type “${"x".repeat(57)}…”`);
});

it("keeps only the newest screenshots and leaves the given conversation alone", () => {
  const shot = (data: string): OperatorMessage => ({
    role: "user",
    content: [
      { type: "text", text: data },
      { type: "image", media_type: "image/png", data },
    ],
  });
  // The system message has the plain text "image", which must not be taken for a picture.
  const messages: OperatorMessage[] = [
    { role: "system", content: "image" },
    ...["1", "2", "3", "4", "5"].flatMap((data): OperatorMessage[] => [
      shot(data),
      { role: "assistant", content: "ok" },
    ]),
  ];
  // A deep copy, since a change inside a message would show up in a shallow one as well.
  const before = structuredClone(messages);
  const kept = pruneImages(messages).flatMap(({ content }) =>
    typeof content === "string" ? [] : content.flatMap((part) => (part.type === "image" ? part.data : [])),
  );
  // Of five screenshots the last two stay, in their old order, and the other three leave a note.
  expect(kept).toEqual(["4", "5"]);
  expect(JSON.stringify(pruneImages(messages)).match(/earlier screenshot removed/g)).toHaveLength(3);
  expect(messages).toEqual(before);
});

it("is understood by the practice model, which goes one step at a time", () => {
  const messages: { role: "system" | "user" | "assistant"; content: string }[] = [
    { role: "system", content: systemPrompt(1000, 500, []) },
    { role: "user", content: "Task: open Mail then press cmd+n" },
  ];
  // Adds the reply and a new user turn before the next call, so that the practice model sees how
  // far it has come. It should open Mail, press the chord and then finish.
  const step = () => {
    const reply = answerJob(readConversation(messages)) ?? "";
    messages.push({ role: "assistant", content: reply }, { role: "user", content: "Next screenshot" });
    return parse(reply)?.action;
  };
  expect(step()).toMatchObject({ type: "open_app", name: "Mail" });
  expect(step()).toMatchObject({ type: "key" });
  expect(step()).toMatchObject({ type: "done" });
});
