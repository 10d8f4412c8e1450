import { html } from "hono/html";
import type { ZodType } from "zod";
import type { Html } from "../shared/page.ts";

/** What a form shows when it is opened: the same may be changed on another page meanwhile. */
export const shownField = (value: unknown): Html =>
  html`<input type="hidden" name="read" value="${JSON.stringify(value)}" />`;

export function readShown<T>(schema: ZodType<T>, text: unknown): T | undefined {
  try {
    return schema.safeParse(JSON.parse(String(text))).data;
  } catch {
    return undefined;
  }
}
