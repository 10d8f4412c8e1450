/*
 * Builds the HTML frame that pages share, and two small pieces to fill it with. `page` puts
 * content between head and navigation; `noticePage` goes through it with a heading and a sentence.
 * Plain strings are escaped by the `html` tag, while its own results are inserted as markup, so
 * content has to be built with that tag too.
 */
import { html } from "hono/html";

export type Html = ReturnType<typeof html>;

interface PageOptions {
  title: string;
  /** Narrow pages hold one thing to decide, wide ones are read. */
  width?: "narrow" | "wide";
  /**
   * A file name below `/site/`, loaded as a module after `forms.js`.
   */
  script?: string;
  /** For people without an account, who have no use for the links to the other pages. */
  forVisitors?: boolean;
}

/**
 * Built once when the module loads, so it can hold nothing that depends on a request.
 */
const navigation = html`<header class="top">
      <a class="brand" href="/dashboard"><img src="/site/mark.svg" alt="" width="22" height="22" />Tarnwick</a>
      <nav><a href="/dashboard">Your account</a><a href="/phone">Computers</a><a href="/docs">Docs</a><a href="/changelog">Changelog</a></nav>
    </header>`;

export const page = (
  { title, width = "narrow", script, forVisitors }: PageOptions,
  content: Html,
): Html => html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${title} · Tarnwick</title>
    <link rel="stylesheet" href="/site/site.css" />
    <link rel="icon" href="/site/mark.svg" type="image/svg+xml" />
    <script type="module" src="/site/forms.js"></script>
    ${script ? html`<script type="module" src="/site/${script}"></script>` : ""}
  </head>
  <body>
    ${forVisitors ? "" : navigation}
    <main class="${width}">${content}</main>
  </body>
</html>`;

/**
 * Answers an empty string for a missing or empty text, so it can stand in a template without a
 * condition.
 */
export const errorNote = (text: string | undefined): Html | "" =>
  text ? html`<p class="note fail" role="alert">${text}</p>` : "";

export const noticePage = (title: string, text: string): Html =>
  page({ title }, html`<h1>${title}</h1><p class="muted">${text}</p>`);
