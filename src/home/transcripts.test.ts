/*
 * Runs both searches over three conversations that were stored and then loaded back without their
 * events.
 */
import { expect, onTestFinished, test } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { listSessions, loadSessionsFromBridge, persistSessions } from "../agents/storage/sessionFiles.ts";
import { installTestShell } from "../agents/testing/testShell.ts";
import { event, session } from "./testing/sessions.ts";
import { searchRestingSessions, searchSessions } from "./transcripts.ts";

test("conversations are found by what was said in them, also while that lies on the disk only", async () => {
  const shell = installTestShell(tempFolder());
  onTestFinished(() => shell.remove());
  const said = (text: string) => [event("token", { agent_id: "main", text })];
  const stored = [
    session({ title: "Parser", events: said("It reads the\nconfig file.") }),
    session({ title: "Other", events: said("Nothing of that."), followUps: ["the config"] }),
    session({ title: "Config", events: said("A parser for it.") }),
  ];
  persistSessions(stored);
  // The writing has to settle before the load, which reads the sessions back.
  await shell.settled();
  await loadSessionsFromBridge();
  const resting = listSessions();
  // Without events in memory, a word that was only spoken can be found through the files alone.
  expect(resting.map(({ events }) => events)).toEqual([null, null, null]);
  const find = async (query: string, sessions = resting) => [
    searchSessions(sessions, query).map(({ title }) => title),
    (await searchRestingSessions(sessions, query)).map(({ title, snippet }) => `${title}: ${snippet}`),
  ];
  expect(await find("config")).toEqual([["Config", "Other"], ["Parser: It reads the config file."]]);
  // Neither title nor prompts hold both words, so the first search finds nothing. On the disk each
  // session's missing word turns up, and Parser leads because its title has the first word.
  expect(await find("PARSER config")).toEqual([
    [],
    ["Parser: It reads the config file.", "Config: A parser for it."],
  ]);
  // With events in memory the first search sees everything, and the second has no resting session
  // to look at.
  expect(await find("config", stored)).toEqual([["Config", "Parser", "Other"], []]);
  expect(await find("c")).toEqual([[], []]);
});
