/** What the user has pointed at, as the page hands it over: any script of the page may have written there. */
import { isRecord } from "../../../lib/isRecord.ts";
import type { DrawnMark, PageRect, PickedElement } from "./pickerPage.ts";

export interface PageSelection {
  items: PickedElement[];
  strokes: DrawnMark[];
}

/** The picker keeps to these as well. */
const MOST = 10;
const MAX_TEXT = 200;
const MAX_HTML = 1500;
const MAX_SELECTOR = 500;
const MAX_STYLES = 20;

type Fields = Record<string, unknown>;
const fieldsOf = (value: unknown): Fields | null => (isRecord(value) ? value : null);
/**
 * The cut comes before any entry is checked, so an unusable entry still takes one of the ten
 * places.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value.slice(0, MOST) : []);

const textOf = (value: unknown, limit: number) => (typeof value === "string" ? value.slice(0, limit) : "");
/**
 * Numeric strings aren't converted but become 0. The "|| 0" also turns NaN and -0 (from rounding
 * -0.4) into plain 0.
 */
const numberOf = (value: unknown) => (typeof value === "number" ? Math.round(value) || 0 : 0);

/**
 * A missing or malformed rectangle becomes all zeros instead of costing the element its entry.
 */
function readRect(value: unknown): PageRect {
  const { x, y, width, height } = fieldsOf(value) ?? {};
  return { x: numberOf(x), y: numberOf(y), width: numberOf(width), height: numberOf(height) };
}

function readElement(value: unknown): PickedElement | null {
  const fields = fieldsOf(value);
  const selector = textOf(fields?.selector, MAX_SELECTOR);
  // The selector is the one field an element can't do without, because the prompt names the
  // element by it. Other fields fall back to empty values.
  if (!fields || !selector) return null;
  const styles = Object.entries(fieldsOf(fields.styles) ?? {}).slice(0, MAX_STYLES);
  return {
    selector,
    tag: textOf(fields.tag, MAX_TEXT),
    text: textOf(fields.text, MAX_TEXT),
    html: textOf(fields.html, MAX_HTML),
    rect: readRect(fields.rect),
    styles: Object.fromEntries(
      styles.map(([name, style]) => [name.slice(0, MAX_TEXT), textOf(style, MAX_TEXT)]),
    ),
  };
}

/**
 * A mark survives when what lies under it can't be read: under is then null and the area remains.
 */
function readMark(value: unknown): DrawnMark | null {
  const fields = fieldsOf(value);
  return fields && { rect: readRect(fields.rect), under: readElement(fields.under) };
}

/** Throws for what is no JSON. */
export function readSelection(json: string): PageSelection {
  // An empty string counts as an empty selection. JSON that is valid but no record, such as null,
  // also gives two empty lists.
  const { items, strokes } = fieldsOf(JSON.parse(json || "{}")) ?? {};
  return {
    items: listOf(items).flatMap((item) => readElement(item) ?? []),
    strokes: listOf(strokes).flatMap((mark) => readMark(mark) ?? []),
  };
}
