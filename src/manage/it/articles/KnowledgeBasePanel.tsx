import { type FormEvent, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuitePanel } from "../../../app/suite/SuitePanel.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { openExternalUrl } from "../../../services/openExternal.ts";
import {
  type ArticleText,
  createKbArticle,
  type KbArticle,
  listKbArticles,
  updateKbArticle,
} from "./client.ts";

interface KnowledgeBasePanelProps {
  projectId: string;
  onClose(): void;
}

export function KnowledgeBasePanel({ projectId, onClose }: KnowledgeBasePanelProps) {
  const [search, setSearch] = useState("");
  const [edited, setEdited] = useState<KbArticle | "new" | null>(null);
  const articles = useCloudQuery(
    ["it-articles", projectId, search.trim()],
    () => listKbArticles(projectId, search.trim()),
    { keepsAnswer: true },
  );
  const save = async (text: ArticleText) => {
    const isSaved = await articles.act(() =>
      edited === "new" || !edited ? createKbArticle(projectId, text) : updateKbArticle(edited.id, text),
    );
    if (isSaved) setEdited(null);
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
          start={edited === "new" ? { title: "", body: "" } : edited}
          isSaving={articles.busy}
          onSave={save}
          onCancel={() => setEdited(null)}
        />
      ) : (
        <ul className="suite-rows">
          {articles.data?.articles.map((article) => (
            <ArticleRow
              key={article.id}
              article={article}
              canPublish={articles.data?.can_publish ?? false}
              onEdit={() => setEdited(article)}
              onPublish={(published) => void articles.act(() => updateKbArticle(article.id, { published }))}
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
    <li className="suite-row">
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
  start: ArticleText;
  isSaving: boolean;
  onSave(text: ArticleText): void;
  onCancel(): void;
}

function ArticleForm({ start, isSaving, onSave, onCancel }: ArticleFormProps) {
  const [title, setTitle] = useState(start.title);
  const [body, setBody] = useState(start.body);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSave({ title, body });
  };
  return (
    <form className="suite-note" onSubmit={submit}>
      <TextField
        aria-label="Article title"
        placeholder="Title"
        maxLength={200}
        spellCheck
        autoFocus
        value={title}
        onChange={({ target }) => setTitle(target.value)}
      />
      <TextArea
        aria-label="Article text"
        rows={8}
        value={body}
        onChange={({ target }) => setBody(target.value)}
      />
      <div className="suite-bar">
        <Button type="submit" variant="primary" busy={isSaving} disabled={!title.trim()}>
          Save draft
        </Button>
        <Button variant="quiet" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
