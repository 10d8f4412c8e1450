import type { TestAccount } from "./testControlPlane.ts";

/** Stands in all that somebody keeps and in no reply to anybody else. */
export const secretOf = ({ account }: TestAccount) => `${account.name}'s secret`;

export type Ids = Record<string, string>;

export interface Call {
  body?: object | ((ids: Ids) => object);
  query?: string;
  /** Meant for everybody in the workspace. */
  forTeammates?: true;
}

/** A kind of record with all routes that name one. */
export interface Subject {
  /** Makes a record and answers the parameters with which the routes name it. */
  make(who: TestAccount): Promise<Ids>;
  /** Routes with parameters refuse others; those without, lists and searches, only leave the record out. */
  routes: Record<string, Call>;
}
