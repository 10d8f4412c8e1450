/** Rows for strangers.test.ts. */
import { type Ids, type Subject, secretOf } from "../../testing/strangers.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

const path = "/v1/manage/finance/requests";
/**
 * The title is secretOf(who), which ties the row to the account that made it.
 */
const makeSpend = async (who: TestAccount): Promise<Ids> => ({
  id: (await who.json<{ id: string }>(path, { kind: "expense", title: secretOf(who), amount: 5 })).id,
});

export const financeSubjects: Record<string, Subject> = {
  "spend requests": {
    make: makeSpend,
    routes: {
      [`GET ${path}`]: {},
      [`POST ${path}/:id/decide`]: { body: { decision: "approve" } },
      [`POST ${path}/:id/cancel`]: { body: {} },
    },
  },
  "approved spend requests": {
    // Makes the same request and has its maker approve it first, so that the pay route is tried on
    // a request already past its decision. The ids stay those of the request itself.
    async make(who) {
      const ids = await makeSpend(who);
      await who.json(`${path}/${ids.id}/decide`, { decision: "approve" });
      return ids;
    },
    routes: { [`POST ${path}/:id/pay`]: { body: {} } },
  },
};
