/*
 * Checks the order and depth of the org chart with one list that mixes a proper tree, a circle and
 * a missing manager.
 */
import { expect, test } from "vitest";
import type { HrPerson } from "../../lib/manage/hr.ts";
import { orgChartRows } from "./orgChart.ts";

/**
 * The name doubles as the user id, so a manager can be given by name.
 */
const person = (name: string, manager_user_id: string | null): HrPerson => ({
  user_id: name,
  name,
  manager_user_id,
  email: "",
  title: "",
  department: "",
  location: "",
});

test("the org chart puts reports below their manager, and whoever has no place in it at the end", () => {
  // Xin and Yan manage each other and Dan's manager isn't listed, so none is reached from the top,
  // nor is Eli below Dan.
  const people = [
    person("Xin", "Yan"),
    person("Yan", "Xin"),
    person("Dan", "gone"),
    person("Eli", "Dan"),
    person("Cid", "Ada"),
    person("Bea", "Ada"),
    person("Fay", "Bea"),
    person("Ada", null),
  ];
  expect(orgChartRows(people).map(([{ name }, depth]) => `${name} ${depth}`)).toEqual([
    "Ada 0",
    "Bea 1",
    "Fay 2",
    "Cid 1",
    "Xin 0",
    "Yan 0",
    "Dan 0",
    "Eli 0",
  ]);
});
