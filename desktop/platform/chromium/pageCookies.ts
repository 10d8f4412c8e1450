/**
 * The cookies of pages in frames. To the browser a frame belongs to strangers, who get only the cookies that their site
 * has opened to all. So all are opened here, and those that weren't are marked: other sites get nothing of them.
 */
import type { Protocol } from "puppeteer-core";
import type { CDPSession } from "./browser.ts";

type Cookie = Protocol.Network.Cookie;

export interface PageCookies {
  /** Keeps what a page's own site has set, and the browser has refused. */
  keep(reply: Protocol.Network.ResponseReceivedExtraInfoEvent): Promise<void>;
  /** What was set in a window of its own, a sign-in for instance, counts in the frame too. */
  share(): Promise<void>;
  /** The cookies that go along with a form which another site sends. `leadsUser`: the user sees where to. */
  openTo(url: string, leadsUser: boolean, session: CDPSession): Promise<Cookie[]>;
}

/** Marks what its site hasn't opened. Sites hardly use it. */
const CLOSED = "High";
/** For so long browsers send along what a site has said nothing about: sign-ins elsewhere come back with a form. */
const UNDECIDED_MS = 2 * 60_000;

const keyOf = ({ name, domain, path }: Cookie) => [name, domain, path].join();

export function createPageCookies(browser: CDPSession): PageCookies {
  /** When those were set about which their site has said nothing. */
  const undecided = new Map<string, number>();

  async function open(cookies: Cookie[]): Promise<void> {
    if (cookies.length === 0) return;
    for (const [key, at] of undecided) if (Date.now() - at > UNDECIDED_MS) undecided.delete(key);
    for (const cookie of cookies) if (!cookie.sameSite) undecided.set(keyOf(cookie), Date.now());
    await browser.send("Storage.setCookies", {
      cookies: cookies.map(({ name, value, domain, path, expires, httpOnly }) => ({
        name,
        value,
        path,
        httpOnly,
        secure: true,
        sameSite: "None",
        priority: CLOSED,
        // A cookie without a domain goes to this very host only.
        ...(domain.startsWith(".") ? { domain } : { url: `https://${domain}${path}` }),
        // -1 lasts as long as the browser. One that is taken back by its age has no number at all.
        ...(expires !== -1 && { expires: Math.max(expires ?? 0, 0) }),
      })),
    });
  }

  return {
    keep({ blockedCookies }) {
      const own = blockedCookies.filter(({ blockedReasons }) =>
        blockedReasons.every((reason) => /SameSite/.test(reason)),
      );
      return open(own.flatMap(({ cookie }) => cookie ?? []));
    },
    async share() {
      const { cookies } = await browser.send("Storage.getCookies");
      await open(cookies.filter(({ sameSite, secure }) => sameSite !== "None" || !secure));
    },
    async openTo(url, leadsUser, session) {
      const { cookies } = await session.send("Network.getCookies", { urls: [url] });
      const isUndecided = (cookie: Cookie) => Date.now() - (undecided.get(keyOf(cookie)) ?? 0) < UNDECIDED_MS;
      return cookies.filter(
        (cookie) =>
          (cookie.sameSite === "None" && cookie.priority !== CLOSED) || (leadsUser && isUndecided(cookie)),
      );
    },
  };
}
