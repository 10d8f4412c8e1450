/*
 * Turns a question in plain words into a search over a tenant's objects, without running that
 * search. askData loads the tenant's types, describes them as JSON with sample values, and hands
 * them to askForRecord with a schema built for just those types. The schema checks a reply with
 * checkFilter and requireProperty, the same checks the search itself relies on, so a reply that
 * passes can be searched with.
 */
import { z } from "zod";
import { FILTER_OPERATORS } from "../../../../src/lib/manage/data.ts";
import { messageOf } from "../../../../src/lib/messageOf.ts";
import type { Account } from "../../../accounts/accounts.ts";
import type { Services } from "../../../group.ts";
import { askForRecord } from "../../../models/ask.ts";
import type { Database } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { listTypes, type ObjectType, requireProperty } from "../types.ts";
import type { Value } from "../values.ts";
import { checkFilter } from "./search.ts";

export const ASK_SYSTEM =
  "Turn a question about a company's records into a search. Each text describes one type of record as JSON, with some values that occur. Choose one type and the filters that the question needs, using only the given properties. Values are texts: dates as 2026-12-31, several for “in” with commas between them. “note” says in one sentence how you read the question.";

/** What a model is told of a type. */
export interface DescribedType {
  type_id: string;
  name: string;
  properties: { name: string; label: string; type: string; values?: Value[] }[];
}

const filter = z.object({ prop: z.string(), op: z.enum(FILTER_OPERATORS), value: z.string().optional() });
const answer = z.object({
  type_id: z.string(),
  where: z.array(filter).max(10),
  sort: z.string().optional(),
  note: z.string().max(500),
});

/** The model may name only what exists: a slip goes back to it once. */
const answerAbout = (types: readonly ObjectType[]) =>
  answer.superRefine(({ type_id, where, sort }, context) => {
    const type = types.find(({ id }) => id === type_id);
    if (!type) return context.addIssue({ code: "custom", message: `There is no type ${type_id}.` });
    // Both checks report by throwing, and the catch turns that into a schema issue. The first bad
    // filter ends the loop, so later ones go unmentioned until it is mended.
    try {
      for (const one of where) checkFilter(type, one);
      if (sort) requireProperty(type, sort);
    } catch (error) {
      context.addIssue({ code: "custom", message: messageOf(error) });
    }
  });

export async function askData(services: Services, account: Account, question: string, signal: AbortSignal) {
  const types = listTypes(services.db, account.tenantId);
  // Without types there is nothing to choose from, so this ends before the model is called.
  if (types.length === 0) throw failure(409, "There are no object types to ask about yet.");
  return askForRecord(services, account, {
    system: ASK_SYSTEM,
    prompt: `Today is ${new Date().toISOString().slice(0, 10)}.\n\n${question}`,
    data: types.map((type) => ({
      title: type.name,
      text: JSON.stringify(describeType(services.db, type)),
    })),
    schema: answerAbout(types),
    signal,
  });
}

/**
 * Sample values come from at most this many objects of a type, which bounds the cost per property.
 * A value that occurs only in other objects isn't shown.
 */
const LOOKED_AT = 500;
const MOST_VALUES = 12;

/** With the values of properties that have only a few: a model can't guess that it is "Gold". */
function describeType(db: Database, { id, name, properties }: ObjectType): DescribedType {
  return {
    type_id: id,
    name,
    properties: properties.map(({ name, label, type }) => {
      if (type !== "string") return { name, label, type };
      // One more than MOST_VALUES is asked for, to tell “all of them” from “too many”: 12 texts
      // are listed, 13 leave values out altogether. Objects without the property give a null,
      // which flatMap drops.
      const values = db
        .all<{ value: string | null }>(
          `SELECT DISTINCT json_extract(props, ?) AS value
           FROM (SELECT props FROM data_objects WHERE type_id = ? LIMIT ${LOOKED_AT}) LIMIT ${MOST_VALUES + 1}`,
          `$.${name}`,
          id,
        )
        .flatMap(({ value }) => value ?? []);
      return { name, label, type, ...(values.length <= MOST_VALUES && { values }) };
    }),
  };
}
