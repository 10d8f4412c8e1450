/*
 * Checks the helpers around the terminal that work on plain text: joining output, finding a local
 * server's address, building ssh arguments and quoting dropped paths. None of it starts a shell or
 * ssh.
 */
import { expect, it, test } from "vitest";
import { localServerUrl } from "../../services/browser/localServerUrl.ts";
import { type SshTarget, sshTerminalArgs, sshWrapCommand } from "../../services/ssh.ts";
import { argumentsFor } from "./droppedArguments.ts";
import { shownOutput, withLine, withOutput } from "./runCommandLine.ts";

it("shows output as it grows, and of a progress bar its present state", () => {
  // The three pieces join into "one\n10%\r20%\rdone\n" behind the command's own line.
  // `shownOutput` then drops the last break and what was written over, "10%\r20%\r".
  const grown = ["one\n", "10%\r", "20%\rdone\n"].reduce(
    (lines, text) => withOutput(lines, { kind: "out", text }),
    withLine([], { kind: "cmd", text: "$ work" }),
  );
  expect(grown.map(({ text }) => shownOutput(text))).toEqual(["$ work", "one\ndone"]);
});

test.each([
  ["ready on http://localhost:3000/app now", "http://localhost:3000/app"],
  ["http://0.0.0.0:3000/", undefined],
])("%s", (output, url) => {
  expect(localServerUrl(output)).toBe(url);
});

it("never hands ssh a host name that is an option", () => {
  const target: SshTarget = { user: "ada", host: "devbox", port: 2222, raw: "devbox", label: "devbox" };
  expect(sshTerminalArgs(target).slice(-3)).toEqual(["-p", "2222", "ada@devbox"]);
  expect(sshWrapCommand(target, "echo 'a'")).toMatch(/ '-p' '2222' 'ada@devbox' -- 'echo '\\''a'\\'''$/);
  // A user counts too: "-x@a" would also begin with a dash.
  for (const bad of [{ host: "-oProxyCommand=x" }, { user: "-x", host: "a" }, { host: "" }])
    expect(() => sshTerminalArgs({ ...bad, raw: "", label: "" })).toThrow("no usable host name");
});

it("takes dropped paths as they are called where the shell runs, and none that would press keys there", () => {
  expect(argumentsFor(["/w/it's", "ssh://ada@devbox/w/a b"])).toBe("'/w/it'\\''s' '/w/a b' ");
  // Control+C, Enter, the end of a bracketed paste, and the one-character form of escape plus "[".
  // The good path beside it doesn't save the list.
  for (const key of ["\x03", "\r", "\x1b[201~", "\x9b"])
    expect(() => argumentsFor(["/w/a", `/w/${key}id`])).toThrow("can't be typed");
});
