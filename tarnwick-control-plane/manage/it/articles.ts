/*
 * Stores the help articles of a project and picks those that fit a request. Each read goes through
 * a join with the project, which carries the workspace an article belongs to. Two selections share
 * one ranking by title: a short one to propose and a longer one, limited by characters, for a
 * model to read. New articles start unpublished, and only managers can publish them or touch
 * published ones.
 */
import type { ArticleText, KbArticle } from "../../../src/lib/manage/articles.ts";
import type { Account } from "../../accounts/accounts.ts";
import { can } from "../../rights/roles.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { joinChanges } from "../../shared/joinChanges.ts";
import { holdsAll, isSameWord, tellingWords } from "../../shared/searchWords.ts";

export const articleMigrations: Migrations = {
  group: "it-articles",
  steps: [
    `CREATE TABLE it_articles (
       id TEXT PRIMARY KEY,
       project_id TEXT NOT NULL REFERENCES it_projects (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       body TEXT NOT NULL,
       published INTEGER NOT NULL DEFAULT 0,
       views INTEGER NOT NULL DEFAULT 0,
       created_at TEXT NOT NULL
     );
     CREATE INDEX it_articles_by_project ON it_articles (project_id);`,
  ],
};

export interface Article extends KbArticle {
  project_id: string;
}

type Row = Omit<Article, "published"> & { published: number };
const ARTICLE = `SELECT a.id, a.project_id, a.title, a.body, a.published, a.views
  FROM it_articles a JOIN it_projects p ON p.id = a.project_id`;
/**
 * SQLite has no boolean type, so the column holds 0 or 1 and is turned into a boolean here.
 */
const toArticle = (row: Row): Article => ({ ...row, published: row.published === 1 });

/**
 * The search runs in memory over title and body, after all articles of the project have been
 * loaded.
 */
export const listArticles = (db: Database, projectId: string, search = ""): Article[] =>
  db
    .all<Row>(`${ARTICLE} WHERE a.project_id = ? ORDER BY a.title COLLATE NOCASE, a.id`, projectId)
    .map(toArticle)
    .filter(({ title, body }) => holdsAll(`${title}\n${body}`, search));

/**
 * An article of another workspace gives the same 404 as one that doesn't exist.
 */
export function requireArticle(db: Database, { tenantId }: Account, id: string): Article {
  const row = db.get<Row>(`${ARTICLE} WHERE p.tenant_id = ? AND a.id = ?`, tenantId, id);
  if (!row) throw failure(404, "This article doesn't exist any more.");
  return toArticle(row);
}

/** Readable by anybody who has the address. */
export const findPublished = (db: Database, projectId: string, id: string): Article | undefined =>
  listArticles(db, projectId).find((article) => article.published && article.id === id);

/**
 * Adds within the statement rather than writing back a number read earlier, so no view gets lost
 * between two requests.
 */
export const countView = (db: Database, { id }: Article) =>
  db.run("UPDATE it_articles SET views = views + 1 WHERE id = ?", id);

/** All that are published, with how much of what their title is about occurs in the request; the best first. */
function compareArticles(db: Database, projectId: string, request: string) {
  const asked = tellingWords(request);
  // The share of the title's telling words that occur in the request: two of four give 0.5.
  // `Math.max` keeps a title without such words at 0; dividing 0 by 0 would give NaN and upset the
  // sorting.
  const shareOf = ({ title }: Article) => {
    const words = tellingWords(title);
    const found = words.filter((word) => asked.some((other) => isSameWord(word, other)));
    return found.length / Math.max(words.length, 1);
  };
  // The sort is stable, so articles with the same share stay in the order of their titles.
  return listArticles(db, projectId)
    .filter(({ published }) => published)
    .map((article) => ({ article, share: shareOf(article) }))
    .sort((one, other) => other.share - one.share);
}

const MOST_PROPOSED = 3;

/** Articles that may well answer a request. */
export const proposeArticles = (db: Database, projectId: string, request: string): Article[] =>
  compareArticles(db, projectId, request)
    .filter(({ share }) => share >= 0.5)
    .slice(0, MOST_PROPOSED)
    .map(({ article }) => article);

const MOST_READ = 20;
const MOST_CHARACTERS = 40_000;

/** What a model reads to answer a request: as much as it can take. */
export function articlesFor(db: Database, projectId: string, request: string): Article[] {
  let left = MOST_CHARACTERS;
  return compareArticles(db, projectId, request)
    .slice(0, MOST_READ)
    .map(({ article }) => article)
    .filter(({ body }) => {
      // Subtracts even what is left out, so the list ends at the first article that doesn't fit.
      // Bodies of 30,000, 15,000 and 5,000 characters leave 10,000, then -5,000, then -10,000:
      // only the first is returned.
      left -= body.length;
      return left >= 0;
    });
}

export function createArticle(db: Database, projectId: string, { title, body }: ArticleText): void {
  const now = new Date().toISOString();
  const id = newId("article");
  // The values follow the order of the columns in the table, so a new column needs a value here
  // too. The two zeros are `published` and `views`.
  db.run("INSERT INTO it_articles VALUES (?, ?, ?, ?, 0, 0, ?)", id, projectId, title, body, now);
}

/** Everybody may write; what the public reads is up to managers. */
export function changeArticle(
  db: Database,
  account: Account,
  id: string,
  change: (ArticleText & { read?: ArticleText | undefined }) | { published: boolean },
): void {
  const row = db.get<Row>(`${ARTICLE} WHERE p.tenant_id = ? AND a.id = ?`, account.tenantId, id);
  if (!row) throw failure(404, "This article doesn't exist any more.");
  // Withdrawing an article needs a manager as well, since any change of `published` counts,
  // whatever its value.
  const isPublic = "published" in change || row.published === 1;
  if (isPublic && !can(db, account, "manager")) {
    throw failure(403, "Only managers may publish articles and change published ones.");
  }
  if ("published" in change) {
    db.run("UPDATE it_articles SET published = ? WHERE id = ?", change.published ? 1 : 0, id);
    return;
  }
  const { read, ...sent } = change;
  // Gets the text as the sender had read it, as it is stored now and as it was sent; what comes
  // back is written.
  const { title, body } = joinChanges(read, { title: row.title, body: row.body }, sent);
  db.run("UPDATE it_articles SET title = ?, body = ? WHERE id = ?", title, body, id);
}
