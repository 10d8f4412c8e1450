import { manageRequest } from "../../../services/controlPlane/manage.ts";

export interface KbArticle {
  id: string;
  title: string;
  body: string;
  published: boolean;
  views: number;
  /** Where everybody can read it. */
  public_url?: string | null;
}

export type ArticleText = Pick<KbArticle, "title" | "body">;

const part = encodeURIComponent;

export const listKbArticles = (projectId: string, search = "") =>
  manageRequest<{ articles: KbArticle[]; can_publish: boolean }>(
    `/it/projects/${part(projectId)}/articles${search && `?q=${part(search)}`}`,
  );

export const createKbArticle = (projectId: string, article: ArticleText) =>
  manageRequest(`/it/projects/${part(projectId)}/articles`, { method: "POST", body: article });

/** `read`: as it was before the change. */
export const updateKbArticle = (id: string, text: ArticleText, read: ArticleText) =>
  manageRequest(`/it/articles/${part(id)}`, { method: "PATCH", body: { ...text, read } });

export const publishKbArticle = (id: string, published: boolean) =>
  manageRequest(`/it/articles/${part(id)}`, { method: "PATCH", body: { published } });
