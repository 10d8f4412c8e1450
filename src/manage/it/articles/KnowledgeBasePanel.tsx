/*
 * Lists a project's help articles with a search, and swaps the list for a form while one is
 * written or edited. The list query's act serves publishing as well as saving, so errors from
 * either appear in the same place above the list or form. The form keeps its text in a draft and
 * returns to the list once the text is saved or the edit is cancelled.
 */
import { type FormEvent, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuitePanel } from "../../../app/suite/SuitePanel.tsx";
import { useMark } from "../../../app/suite/useMark.ts";
import { type CloudQuery, useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useRecordDraft } from "../../../app/useDraft.ts";
import type { ArticleText, KbArticle } from "../../../lib/manage/articles.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";
import { createKbArticle, listKbArticles, publishKbArticle, updateKbArticle } from "./client.ts";

const EMPTY: ArticleText = { title: "", body: "" };

interface KnowledgeBasePanelProps {
  projectId: string;
  onClose(): void;
}

export function KnowledgeBasePanel({ projectId, onClose }: KnowledgeBasePanelProps) {
  const [search, setSearch] = useState("");
  // Null shows the list, "new" an empty form, and an article the form filled with its text.
  const [edited, setEdited] = useState<KbArticle | "new" | null>(null);
  // The trimmed text is used in the key and in the request alike, so typing a space after "vpn"
  // doesn't start another search.
  const articles = useCloudQuery(
    ["it-articles", projectId, search.trim()],
    () => listKbArticles(projectId, search.trim()),
    { keepsAnswer: true },
  );
  // The search field goes away while the form is open, but its text is kept here, so the list
  // comes back with the same filter. With no articles, the hint depends on whether there is a
  // search.
  return (
    <SuitePanel
      title="Knowledge base"
      onClose={onClose}
      actions={
        !edited && (
          <>
            <TextField
              icon="search"
              type="search"
              aria-label="Search articles"
              placeholder="Search articles"
              value={search}
              onChange={({ target }) => setSearch(target.value)}
            />
            <Button icon="plus" onClick={() => setEdited("new")}>
              New article
            </Button>
          </>
        )
      }
    >
      <p className="suite-hint">
        Published articles are sent to people who email the desk when they match, and your first-responder
        agent reads them.
      </p>
      <SuiteError text={articles.error} />
      {edited ? (
        <ArticleForm
          projectId={projectId}
          article={edited === "new" ? null : edited}
          isSaving={articles.busy}
          act={articles.act}
          onClose={() => setEdited(null)}
        />
      ) : (
        <ul className="suite-rows">
          {articles.data?.articles.map((article) => (
            <ArticleRow
              key={article.id}
              article={article}
              canPublish={articles.data?.can_publish ?? false}
              onEdit={() => setEdited(article)}
              onPublish={(published) => void articles.act(() => publishKbArticle(article.id, published))}
            />
          ))}
          {articles.data?.articles.length === 0 && (
            <li className="suite-hint">{search.trim() ? "No articles match." : "No articles yet."}</li>
          )}
        </ul>
      )}
    </SuitePanel>
  );
}

interface ArticleRowProps {
  article: KbArticle;
  /**
   * Comes with the list's answer and is the same for all rows; until told otherwise it is false.
   */
  canPublish: boolean;
  onEdit(): void;
  onPublish(published: boolean): void;
}

/**
 * The button passes the opposite of the present state, so a published article is sent as false.
 * Open appears only for an article with a public address.
 */
function ArticleRow({ article, canPublish, onEdit, onPublish }: ArticleRowProps) {
  const { title, published, views, public_url } = article;
  return (
    <li {...useMark(article.id)} className="suite-row">
      <span>
        {title} <small>{published ? `published · ${views} views` : "draft"}</small>
      </span>
      {public_url && (
        <Button variant="quiet" onClick={() => void openExternalUrl(public_url)}>
          Open
        </Button>
      )}
      <Button variant="quiet" onClick={onEdit}>
        Edit
      </Button>
      {canPublish && (
        <Button variant="quiet" onClick={() => onPublish(!published)}>
          {published ? "Unpublish" : "Publish"}
        </Button>
      )}
    </li>
  );
}

interface ArticleFormProps {
  projectId: string;
  /** Null: a new one. */
  article: KbArticle | null;
  /**
   * The busy state of the list's query, as saving runs through its act.
   */
  isSaving: boolean;
  act: CloudQuery<unknown>["act"];
  onClose(): void;
}

/**
 * Writes a new article or changes one. The title must hold more than spaces before it can be
 * submitted, while the text may be empty.
 */
function ArticleForm({ projectId, article, isSaving, act, onClose }: ArticleFormProps) {
  const { title: firstTitle, body: firstBody } = article ?? EMPTY;
  // The name keeps drafts apart: an article's own id, or the project's for a new one, so an
  // unfinished new article in one project doesn't turn up in another.
  const draft = useRecordDraft<ArticleText>(`article ${article?.id ?? `in ${projectId}`}`, {
    title: firstTitle,
    body: firstBody,
  });
  const { title, body } = draft.fields;
  // Undefined when there is nothing of somebody else's to show. Their text appears read-only below
  // one's own, and goes away once both are equal.
  const theirs = draft.theirs?.body;
  // An update also carries the text that was read, next to the new one; a new article has no
  // earlier text to send.
  const send = (text: ArticleText, read: ArticleText) =>
    article ? updateKbArticle(article.id, text, read) : createKbArticle(projectId, text);
  // The form closes only if act reports success, so after a failure the text stays on screen to be
  // sent again.
  const submit = async (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    if (await act(() => draft.save(send))) onClose();
  };
  return (
    <form className="suite-note" onSubmit={(event) => void submit(event)}>
      <TextField
        aria-label="Article title"
        placeholder="Title"
        maxLength={200}
        spellCheck
        autoFocus
        value={title}
        onChange={({ target }) => draft.change({ title: target.value })}
      />
      <TextArea
        aria-label="Article text"
        rows={8}
        value={body}
        onChange={({ target }) => draft.change({ body: target.value })}
      />
      {theirs !== undefined && theirs !== body && (
        <TextArea label="What somebody else has saved meanwhile" rows={8} readOnly value={theirs} />
      )}
      <div className="suite-bar">
        <Button type="submit" variant="primary" busy={isSaving} disabled={!title.trim()}>
          {article?.published ? "Save" : "Save draft"}
        </Button>
        <Button
          variant="quiet"
          onClick={() => {
            // Cancelling ends the draft as well as closing the form. The panel's own close button
            // doesn't pass through here.
            draft.end();
            onClose();
          }}
        >
          Cancel
        </Button>
      </div>
    </form>
  );
}
