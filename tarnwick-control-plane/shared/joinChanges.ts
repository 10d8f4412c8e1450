import { z } from "zod";
import { isRecord } from "../../src/lib/isRecord.ts";
import { joinRecords } from "../../src/lib/joinRecords.ts";
import { failure } from "./errors.ts";

/** A record that is saved whole, with what its writer had read. */
export const withRead = <Schema extends z.ZodType>(schema: Schema) =>
  schema.and(z.object({ read: schema.optional() }));

/**
 * Two people change one record: different fields are joined, and so are lists of texts or records. Who changes the
 * same field second is told, and gets what is there now with their own changes in it.
 */
export function joinChanges<T extends object>(read: T | undefined, now: T, sent: T): T {
  if (!read) return sent;
  const { joined: yours, conflicts } = joinRecords(read, now, sent);
  if (conflicts.length === 0) return yours;
  const [other] = conflicts;
  const theirs = Array.isArray(other) ? other.join(" / ") : String(other);
  const isShown = other !== undefined && !isRecord(other) && theirs.length <= 80;
  const detail = `This was changed meanwhile${isShown ? ` to “${theirs}”` : ""}. What you entered is kept here, and replaces it the next time you save.`;
  throw failure(409, { detail, now, yours });
}

/**
 * Who sees a record changes by a request of its own, or by somebody who knew that it was closed: a form that was open
 * for long, as in earlier applications, opens nothing that was closed meanwhile.
 */
export const mayOpenRecord = ({
  read,
  ...sent
}: {
  shared?: unknown;
  read?: { shared?: unknown } | undefined;
}) => read?.shared === false || Object.keys(sent).join() === "shared";

type Sent<T> = { [Field in keyof T]?: T[Field] | undefined };

/** Joins changes of some fields of a record; `read` holds these as they were before. */
export const applyChange = <T extends object>(
  now: T,
  { read, ...sent }: Sent<T> & { read?: Sent<T> | undefined },
): T => joinChanges(read && ({ ...now, ...read } as T), now, { ...now, ...sent } as T);
