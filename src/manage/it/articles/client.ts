/*
 * Requests for the articles of a project, all sent through manageRequest. Listing and creating go
 * by project id, changing and publishing by article id, and ids and search text are
 * percent-encoded before they enter a path.
 */
import type { ArticleText, KbArticle } from "../../../lib/manage/articles.ts";
import { manageRequest } from "../../../services/controlPlane/manage.ts";

const part = encodeURIComponent;

/**
 * An empty search is falsy, so the template adds nothing and the path ends without a query.
 */
export const listKbArticles = (projectId: string, search = "") =>
  manageRequest<{ articles: KbArticle[]; can_publish: boolean }>(
    `/it/projects/${part(projectId)}/articles${search && `?q=${part(search)}`}`,
  );

export const createKbArticle = (projectId: string, article: ArticleText) =>
  manageRequest(`/it/projects/${part(projectId)}/articles`, { method: "POST", body: article });

/** `read`: as it was before the change. */
export const updateKbArticle = (id: string, text: ArticleText, read: ArticleText) =>
  manageRequest(`/it/articles/${part(id)}`, { method: "PATCH", body: { ...text, read } });

/**
 * Shares path and method with updateKbArticle, but sends only the flag, without texts or an
 * earlier state.
 */
export const publishKbArticle = (id: string, published: boolean) =>
  manageRequest(`/it/articles/${part(id)}`, { method: "PATCH", body: { published } });
