/*
 * Checks the way from a form's schema to the content that is sent back: fields, their choices,
 * starting values and the final conversion.
 */
import { expect, test } from "vitest";
import { choicesOf, coerceElicitationContent, fieldsOf, initialValues } from "./elicitationContent.ts";

test("choices keep their titles, and several can be chosen", () => {
  const fields = fieldsOf({
    properties: {
      size: { type: "string", oneOf: [{ const: "s", title: "Small" }, { const: "l" }] },
      extras: { type: "array", items: { enum: ["milk", "sugar"] }, default: ["milk"] },
      note: { type: "string" },
    },
  });
  expect(fields.map(({ schema }) => choicesOf(schema))).toEqual([
    [
      ["s", "Small"],
      ["l", "l"],
    ],
    [
      ["milk", "milk"],
      ["sugar", "sugar"],
    ],
    [],
  ]);
  // The extras start as the JSON text of their default and come back as a list. The note starts
  // empty and is therefore left out.
  const values = { ...initialValues(fields), size: "l" };
  expect(coerceElicitationContent(fields, values)).toEqual({ size: "l", extras: ["milk"] });
});
