import { type FormEvent, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuitePanel } from "../../../app/suite/SuitePanel.tsx";
import { useMark } from "../../../app/suite/useMark.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { ArticleText, KbArticle } from "../../../lib/manage/articles.ts";
import { conflictIn } from "../../../services/controlPlane/client.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";
import { createKbArticle, listKbArticles, publishKbArticle, updateKbArticle } from "./client.ts";

interface EditedArticle {
  /** Null: a new one. */
  article: KbArticle | null;
  /** What the changes begin with. */
  start: ArticleText;
  /** Kept when somebody else has changed the same meanwhile; `start` is theirs then. */
  typed?: ArticleText;
}
const EMPTY: ArticleText = { title: "", body: "" };

interface KnowledgeBasePanelProps {
  projectId: string;
  onClose(): void;
}

export function KnowledgeBasePanel({ projectId, onClose }: KnowledgeBasePanelProps) {
  const [search, setSearch] = useState("");
  const [edited, setEdited] = useState<EditedArticle | null>(null);
  const articles = useCloudQuery(
    ["it-articles", projectId, search.trim()],
    () => listKbArticles(projectId, search.trim()),
    { keepsAnswer: true },
  );
  const save = async ({ article, start }: EditedArticle, text: ArticleText) => {
    const isSaved = await articles.act(async () => {
      if (!article) return createKbArticle(projectId, text);
      try {
        await updateKbArticle(article.id, text, start);
      } catch (error) {
        const conflict = conflictIn<ArticleText>(error);
        if (conflict) setEdited({ article, start: conflict.now, typed: conflict.yours });
        throw error;
      }
    });
    if (isSaved) setEdited(null);
    return isSaved;
  };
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
            <Button icon="plus" onClick={() => setEdited({ article: null, start: EMPTY })}>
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
          key={edited.start.title + edited.start.body}
          projectId={projectId}
          edited={edited}
          isSaving={articles.busy}
          onSave={(text) => save(edited, text)}
          onCancel={() => setEdited(null)}
        />
      ) : (
        <ul className="suite-rows">
          {articles.data?.articles.map((article) => (
            <ArticleRow
              key={article.id}
              article={article}
              canPublish={articles.data?.can_publish ?? false}
              onEdit={() => setEdited({ article, start: article })}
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
  canPublish: boolean;
  onEdit(): void;
  onPublish(published: boolean): void;
}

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
  edited: EditedArticle;
  isSaving: boolean;
  /** Answers whether it worked. */
  onSave(text: ArticleText): Promise<boolean>;
  onCancel(): void;
}

function ArticleForm({ projectId, edited, isSaving, onSave, onCancel }: ArticleFormProps) {
  const { article, start, typed = start } = edited;
  const draft = `article ${article?.id ?? projectId} ${start.title} ${start.body}`;
  const [{ title, body }, setText] = useDraft(draft, typed);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (await onSave({ title, body })) setText(typed);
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
        onChange={({ target }) => setText({ title: target.value, body })}
      />
      <TextArea
        aria-label="Article text"
        rows={8}
        value={body}
        onChange={({ target }) => setText({ title, body: target.value })}
      />
      {typed.body !== start.body && (
        <TextArea label="What somebody else has saved meanwhile" rows={8} readOnly value={start.body} />
      )}
      <div className="suite-bar">
        <Button type="submit" variant="primary" busy={isSaving} disabled={!title.trim()}>
          {article?.published ? "Save" : "Save draft"}
        </Button>
        <Button
          variant="quiet"
          onClick={() => {
            setText(typed);
            onCancel();
          }}
        >
          Cancel
        </Button>
      </div>
    </form>
  );
}
