/*
 * Runs both ways of changing servers against a stubbed bridge and checks that remote control is
 * already off when the bridge is told to move.
 */
import { expect, test, vi } from "vitest";
import { loadSettings, updateSettings } from "../../services/settings/appSettings.ts";
import { connectToServer, returnToThisComputer } from "./teamServer.tsx";

test("no other server gets at the agents of this computer by what the user has allowed the last one", async () => {
  const moves: [address: string | null, remoteControl: boolean][] = [];
  // Passes the health check, which wants ok to be true and pid to be a number.
  const fetch = async () => ({
    ok: true,
    status: 200,
    statusText: "",
    headers: {},
    body: '{"ok":true,"pid":1}',
  });
  const moveTo = async (address: string | null) => {
    // Reads the setting during the call, so switching it off afterwards would fail.
    moves.push([address, loadSettings().remoteControl]);
  };
  vi.stubGlobal("tarnwick", { fetch, useServer: moveTo });
  for (const move of [() => connectToServer("team.example.org"), returnToThisComputer]) {
    updateSettings({ remoteControl: true });
    await move();
  }
  expect(moves).toEqual([
    ["https://team.example.org", false],
    [null, false],
  ]);
  vi.unstubAllGlobals();
});
