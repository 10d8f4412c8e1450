/*
 * Pins the exact wording of ages, dates, sizes, amounts, names and typed numbers, mostly at the
 * values where one form gives way to the next.
 */
import { expect, test, vi } from "vitest";
import { formatMetricValue } from "./metric.ts";
import { formatCurrency, formatUsd } from "./money.ts";
import { initialsFor, personName } from "./person.ts";
import { readNumber } from "./readNumber.ts";
import { formatByteSize, formatFileSize } from "./size.ts";
import {
  formatAge,
  formatDate,
  formatDateTime,
  formatDay,
  formatRelativeTime,
  formatShortAge,
} from "./time.ts";

const DAY = 86_400;

test("ages", () => {
  // With now at 0, a negated count of seconds is a past time; -5 therefore lies in the future and
  // still reads "just now".
  const ages = [-5, 59, 60, 3599, DAY - 1, 200_000].map((seconds) => formatShortAge(-seconds * 1000, 0));
  expect(ages).toEqual(["just now", "just now", "1m", "59m", "23h", "2d"]);
  const times = [-5, 59, 90, 29 * DAY].map((seconds) => formatRelativeTime(-seconds * 1000, 0));
  expect(times).toEqual(["just now", "just now", "1m ago", "29d ago"]);
  // At 30 days the relative form gives way to the date; 29 days is still counted.
  expect(formatRelativeTime(0, 30 * DAY * 1000)).toBe(formatDate(0));
  expect([formatAge(59_000), formatAge(13 * DAY * 1000)]).toEqual(["59s", "1w"]);
  expect([formatRelativeTime("soon"), formatRelativeTime(null), formatDateTime(undefined)]).toEqual([
    "",
    "",
    "",
  ]);
});

// JavaScript reads a date without a time as midnight UTC, which is still the evening before in Los
// Angeles.
test.each(["America/Los_Angeles", "Asia/Tokyo"])("a day is the same day in %s", (zone) => {
  vi.stubEnv("TZ", zone);
  expect(formatDay("2026-12-25")).toBe("Dec 25, 2026");
  vi.unstubAllEnvs();
});

// Dollars keep cents only below ten; 14,600 / 1000 = 14.6 rounds to 15k.
test.each([
  [7.5, "usd", "$7.50"],
  [12, "usd", "$12"],
  [9999, "count", "9,999"],
  [14_600, "count", "15k"],
  [1_250_000, "count", "1.3M"],
])("a metric of %d %s", (value, unit, text) => expect(formatMetricValue(value, unit)).toBe(text));

// 1536 / 1024 = 1.5, which the file form rounds to 2 and the other keeps.
test.each([
  [0, "0 B", "0 B"],
  [1023, "1023 B", "1023 B"],
  [1536, "2 KB", "1.5 KB"],
  [10_240, "10 KB", "10 KB"],
  [23.4 * 1024 ** 2, "23.4 MB", "23 MB"],
  [3 * 1024 ** 3, "3.0 GB", "3.0 GB"],
])("%i bytes", (bytes, file, alone) =>
  expect([formatFileSize(bytes), formatByteSize(bytes)]).toEqual([file, alone]),
);

test("money", () => {
  expect([formatUsd(1250), formatUsd(1250, 0), formatUsd(0.00419, 4)]).toEqual([
    "$1,250.00",
    "$1,250",
    "$0.0042",
  ]);
  // "shells" isn't a three-letter code, so Intl.NumberFormat throws and the fallback writes it
  // after the amount.
  expect([formatCurrency(1234.5), formatCurrency(1234.5, "shells")]).toEqual(["$1,235", "1,235 shells"]);
});

test("people", () => {
  // The address is split at "@" and dots, and the first two parts count.
  expect([
    initialsFor("Ada Lovelace"),
    initialsFor("", "grace.hopper@x.org"),
    initialsFor("bo"),
    initialsFor(),
  ]).toEqual(["AL", "GH", "B", "?"]);
  expect([personName({ name: " ", email: "a@b.c" }), personName(null)]).toEqual(["a@b.c", "Someone"]);
});

// One to three digits, a separator and exactly three more are ambiguous, hence undefined; a
// leading zero as in "0,125" or a fourth decimal as in "1.2000" settles it. A second, different
// separator does too.
test.each([
  ["1200", 1200],
  [" -70.50 ", -70.5],
  ["70,50", 70.5],
  ["0,125", 0.125],
  ["1,200", undefined],
  ["1.200", undefined],
  ["1.2000", 1.2],
  ["$1,200", undefined],
  ["1,234,567.89", 1_234_567.89],
  ["1.234.567,89", 1_234_567.89],
  ["12.500,5", 12_500.5],
  ["12 500,5", 12_500.5],
  ["12’500", 12_500],
  ["1e3", 1000],
  ["-$1,200.50", -1200.5],
  ["1.200,50 €", 1200.5],
  ["5$5", undefined],
  ["", undefined],
  ["ten", undefined],
  ["1,2,3", undefined],
  ["1 2", undefined],
  ["0x10", undefined],
  ["Infinity", undefined],
])("%o as a number is %d", (text, number) => expect(readNumber(text)).toBe(number));
