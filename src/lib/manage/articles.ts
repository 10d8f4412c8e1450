/** The knowledge base, as the application and the control plane exchange it. */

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
