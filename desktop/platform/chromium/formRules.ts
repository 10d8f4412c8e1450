/**
 * A form that another site sends gets no cookies, as nobody could tell whether they are open to it. For one whose
 * cookies are known, a rule of its own says which go along.
 */
import type { Protocol } from "puppeteer-core";
import type { Companion } from "./companion.ts";

/** Below are the rules that always hold. */
const FIRST_RULE = 100;

export interface FormRules {
  has(request: string): boolean;
  /** Holds for requests that begin from now on. */
  add(request: string, url: string, cookies: readonly Protocol.Network.Cookie[]): Promise<void>;
  /** The form has had its answer. */
  end(request: string): Promise<void>;
}

export function createFormRules(companion: Promise<Companion>): FormRules {
  const rules = new Map<string, { id: number; url: string }>();
  let lastId = FIRST_RULE;
  const update = async (change: { addRules?: object[]; removeRuleIds: number[] }) =>
    (await companion).call("declarativeNetRequest.updateSessionRules", change);

  return {
    has: (request) => rules.has(request),
    async add(request, url, cookies) {
      // The rule of a form that never had its answer would send the cookies of then again.
      const removeRuleIds = [...rules.values()].flatMap((rule) => (rule.url === url ? rule.id : []));
      const id = ++lastId;
      rules.set(request, { id, url });
      const value = cookies.map((cookie) => `${cookie.name}=${cookie.value}`).join("; ");
      const rule = {
        id,
        priority: 2,
        condition: {
          domainType: "thirdParty",
          // The sign means something else there, and one that stands for all will do.
          urlFilter: `|${url.replaceAll("^", "*")}|`,
          isUrlFilterCaseSensitive: true,
          excludedRequestMethods: ["get"],
          resourceTypes: ["main_frame", "sub_frame"],
        },
        action: {
          type: "modifyHeaders",
          requestHeaders: [{ header: "cookie", operation: "set", value }],
        },
      };
      await update({ addRules: [rule], removeRuleIds });
    },
    async end(request) {
      const rule = rules.get(request);
      if (!rule) return;
      rules.delete(request);
      await update({ removeRuleIds: [rule.id] });
    },
  };
}
