/*
 * Runs one watch against a database that closes midway: the check then throws, which counts as a
 * lost right, and later looks stay silent.
 */
import { expect, it, vi } from "vitest";
import { openDatabase } from "./database.ts";
import { lookAtRights, watchRight } from "./watchRight.ts";

it("what still goes on when the database has closed ends, without a failure", () => {
  const db = openDatabase(null, []);
  const end = vi.fn();
  const isAllowed = () => db.get("SELECT 1") !== undefined;
  watchRight(isAllowed, end);
  lookAtRights();
  expect(end).not.toHaveBeenCalled();
  db.close();
  lookAtRights();
  lookAtRights();
  expect(end).toHaveBeenCalledOnce();
});
