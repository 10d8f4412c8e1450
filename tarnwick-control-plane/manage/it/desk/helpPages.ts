/** Where people without an account read the articles of a desk and ask for help. */
import type { Context } from "hono";
import { html } from "hono/html";
import { HTTPException } from "hono/http-exception";
import { z } from "zod";
import type { App, Services } from "../../../group.ts";
import { RETRY_LETTER } from "../../../jobs/jobs.ts";
import { failure } from "../../../shared/errors.ts";
import { createGuessLimit } from "../../../shared/guessLimit.ts";
import { errorNote, type Html, page } from "../../../shared/page.ts";
import { type Article, countView, findPublished, listArticles } from "../articles.ts";
import { getIssue } from "../issues.ts";
import { ownerOf, requireProject } from "../projects.ts";
import { findUnconfirmed, forgetUnconfirmed, keepUnconfirmed, type Unconfirmed } from "./confirmations.ts";
import { fileRequest, mayAsk, memberAt } from "./incoming.ts";
import { type Desk, findOpenDesk, helpPageOf, readDesk } from "./settings.ts";

const request = z.object({
  email: z.string().trim().max(200).toLowerCase().pipe(z.email("Enter your email address.")),
  title: z.string().trim().min(1, "Say in a few words what it is about.").max(200),
  text: z.string().trim().max(20_000, "The details are too long. Take out what isn't needed.").default(""),
});

/** Mails to one address within ten minutes: nobody's mailbox can be filled from here. */
const MOST_MAILS = 3;

const LINK = "it-confirmation-link";
/**
 * The input holds what was typed, as nothing is in the table until the mail goes out.
 */
interface Link {
  projectId: string;
  asked: Unconfirmed;
}

/** The page has promised the mail, so it goes out also when the mail server takes it only later. */
function defineLinks(services: Services): void {
  const { db, jobs, mail } = services;
  const send = async ({ id, input: { projectId, asked } }: { id: string; input: Link }) => {
    const address = helpPageOf(services, readDesk(db, projectId));
    // The help page may have closed since the form was sent; then there is nothing to link to.
    if (!address) return;
    const { name } = requireProject(db, ownerOf(db, projectId), projectId);
    // The secret is made at each try, so its day starts with that try and not with the form, and a
    // mail that was held up still brings a fresh link.
    const link = `${address}/requests/${keepUnconfirmed(db, projectId, asked)}`;
    const text = `Open this link to send your request “${asked.title}” to ${name}:\n\n${link}\n\nIf you haven't asked for anything, do nothing.`;
    await mail.send({ id, to: asked.email, subject: `Confirm your request to ${name}`, text });
  };
  jobs.define(LINK, send, {
    retryAfter: RETRY_LETTER,
    // The visitor has left the page and isn't known here, so the log is the place for it.
    onFailure: (_, reason) =>
      console.error("[control-plane] a link to confirm a request wasn't sent:", reason),
  });
}

/**
 * The job is defined before the routes that start it. The limit is made once and counts by address
 * alone, so mails asked for at different desks add up.
 */
export function mountHelpPages(app: App, services: Services): void {
  const { db, jobs } = services;
  defineLinks(services);
  const limit = createGuessLimit(MOST_MAILS);

  /** The path is the desk's address before its "@". */
  const open = (c: Context): { desk: Desk; address: string; name: string } | undefined => {
    // "support+ops" gives "ops", the part after the last plus. A path without a plus is taken
    // whole.
    const desk = findOpenDesk(db, (c.req.param("desk") ?? "").split("+").at(-1) ?? "");
    // An open desk may still have no help page. To visitors that is the same as no desk.
    const address = desk && helpPageOf(services, desk);
    if (!address) return undefined;
    const { name } = requireProject(db, ownerOf(db, desk.projectId), desk.projectId);
    return { desk, address, name };
  };

  // Shows the page again with what was typed, so that an error costs the visitor nothing. The
  // status is that of the error, or 200 without one.
  const show = (
    c: Context,
    found: NonNullable<ReturnType<typeof open>>,
    form = {},
    error?: HTTPException,
  ) => {
    const search = c.req.query("q") ?? "";
    // The list also holds drafts, which visitors must not see.
    const articles = listArticles(db, found.desk.projectId, search).filter(({ published }) => published);
    return c.html(deskPage(found, articles, search, form, error?.message), error?.status ?? 200);
  };

  app.get("/v1/help/:desk", (c) => {
    const found = open(c);
    return found ? show(c, found) : c.html(closedPage(), 404);
  });

  app.get("/v1/help/:desk/articles/:id", (c) => {
    const found = open(c);
    // An unknown desk and an unknown article get the same answer. Views are counted after this
    // check, so a wrong link adds none.
    const article = found && findPublished(db, found.desk.projectId, c.req.param("id"));
    if (!article) return c.html(closedPage(), 404);
    countView(db, article);
    return c.html(articlePage(found.address, article));
  });

  app.post("/v1/help/:desk", async (c) => {
    const found = open(c);
    if (!found) return c.html(closedPage(), 404);
    // The cast checks nothing; that is left to safeParse just below.
    const form = (await c.req.parseBody()) as Record<string, string>;
    try {
      const given = request.safeParse(form);
      // Thrown within the try, so a wrong field and a reached limit take the same way back to the
      // form.
      if (!given.success) throw failure(422, given.error.issues[0]?.message ?? "Check the form.");
      // Counted before it is known whether the address may ask, so the limit behaves alike for
      // both and gives nothing away.
      limit.attempt(given.data.email);
      // The page doesn't tell who may ask: that would tell who works here.
      const { projectId } = found.desk;
      if (mayAsk(db, found.desk, given.data.email)) {
        const { id: accountId, tenantId } = ownerOf(db, projectId);
        jobs.start(LINK, { accountId, tenantId, input: { projectId, asked: given.data } satisfies Link });
      }
      return c.html(checkMailPage(given.data.email));
    } catch (error) {
      // Refusals are for the visitor to read; other errors pass on to the app.
      if (!(error instanceof HTTPException)) throw error;
      return show(c, found, form, error);
    }
  });

  // Programs that check mail open its links: only the button counts.
  app.get("/v1/help/:desk/requests/:secret", (c) => {
    const found = open(c);
    const asked = found && findUnconfirmed(db, found.desk.projectId, c.req.param("secret"));
    return asked ? c.html(confirmPage(found.name, asked)) : c.html(expiredPage(), 404);
  });

  app.post("/v1/help/:desk/requests/:secret", (c) => {
    const secret = c.req.param("secret");
    const found = open(c);
    const asked = found && findUnconfirmed(db, found.desk.projectId, secret);
    if (!asked) return c.html(expiredPage(), 404);
    const { projectId } = found.desk;
    // Both or neither: if filing fails, the link still works. Nothing is awaited since the lookup
    // above, so a second press handled by this process finds the request gone.
    const id = db.transaction(() => {
      forgetUnconfirmed(db, secret);
      // Membership is looked up at this moment, not when the form was sent. Null marks somebody
      // from outside.
      return fileRequest(services, projectId, { ...asked, member: memberAt(db, projectId, asked.email) });
    });
    return c.html(sentPage(getIssue(db, id)?.key ?? "", asked.email));
  });
}

const visitorPage = (title: string, content: Html) => page({ title, forVisitors: true }, content);

/**
 * Also stands in for an article that isn't found, so its words fit both.
 */
const closedPage = () =>
  visitorPage(
    "No help here",
    html`<h1>There is no help page here</h1>
      <p class="muted">It was closed, or the address isn't complete.</p>`,
  );

const expiredPage = () =>
  visitorPage(
    "Nothing to send",
    html`<h1>This link doesn't work any more</h1>
      <p class="muted">It works once, for a day. Ask again if your request hasn't been answered.</p>`,
  );

/**
 * The html tag escapes the values put into it, which matters here as the search and the form come
 * back as typed. The details field has no maxlength: a text that is too long reaches the server,
 * which explains the limit and returns it uncut.
 */
const deskPage = (
  { address, name }: { address: string; name: string },
  articles: Article[],
  search: string,
  { email = "", title = "", text = "" }: Record<string, string>,
  error?: string,
): Html =>
  visitorPage(
    name,
    html`<h1>${name}</h1>
      <form class="row" action="${address}">
        <input type="search" name="q" value="${search}" placeholder="Search for an answer" aria-label="Search for an answer" maxlength="200" />
        <button>Search</button>
      </form>
      ${
        articles.length > 0
          ? html`<ul class="rows below">
              ${articles.map(({ id, title }) => html`<li><a href="${address}/articles/${id}">${title}</a></li>`)}
            </ul>`
          : html`<p class="muted below">${search ? "No articles match." : "There are no articles yet."}</p>`
      }
      <form class="card below" method="post" action="${address}">
        <h2>Ask for help</h2>
        ${errorNote(error)}
        <label>Email <input name="email" type="email" autocomplete="email" value="${email}" required maxlength="200" /></label>
        <label>What is it about? <input name="title" value="${title}" required maxlength="200" /></label>
        <label>Details <textarea name="text">${text}</textarea></label>
        <button class="primary wide">Send</button>
      </form>`,
  );

const articlePage = (address: string, { title, body }: Article): Html =>
  visitorPage(
    title,
    html`<p><a href="${address}">All articles</a></p>
      <h1>${title}</h1>
      <p class="pre">${body}</p>`,
  );

/**
 * The "if" keeps the page true for addresses that get no mail.
 */
const checkMailPage = (email: string): Html =>
  visitorPage(
    "Check your mail",
    html`<h1>Check your mail</h1>
      <p>If ${email} may write to this desk, a mail is on its way to it. Open the link in it to send your request.</p>`,
  );

/**
 * The form has no action, so it posts to the address of the page itself, which carries the secret.
 */
const confirmPage = (name: string, { title, text }: Unconfirmed): Html =>
  visitorPage(
    title,
    html`<h1>Send your request to ${name}</h1>
      <form class="card" method="post">
        <p><strong>${title}</strong></p>
        <p class="pre">${text}</p>
        <button class="primary wide" autofocus>Send</button>
      </form>`,
  );

const sentPage = (key: string, email: string): Html =>
  visitorPage(
    "Request sent",
    html`<h1>Your request has arrived</h1>
      <p>It has the number <strong>${key}</strong>. The answer goes to ${email}.</p>`,
  );
