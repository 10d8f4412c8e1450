/** Draws the blocks of a Markdown text. HTML in it is text like any other. */
import type { Token, Tokens } from "marked";
import { Fragment, memo, type ReactNode, useContext } from "react";
import { canvasKindOf } from "../../lib/canvas/canvasDocument.ts";
import { CanvasBlock } from "./CanvasBlock.tsx";
import { CodeBlock } from "./CodeBlock.tsx";
import { renderMarkdownInline } from "./markdownInline.tsx";
import { PlainMarkdown } from "./plainMarkdown.ts";

/**
 * name is the prefix of the React keys of everything drawn inside the block, so it must differ
 * between neighbours. streaming is handed down through quotes and lists, and has an effect only
 * where a code block becomes a CanvasBlock.
 */
interface BlockProps {
  token: Token;
  name: string;
  streaming: boolean;
}

/** Drawn again only when its token is another one. */
export const AnswerBlock = memo(({ token, name, streaming }: BlockProps) =>
  renderBlock(token, name, streaming),
);

/**
 * Calls renderBlock for each token, which comes back here for quotes and, through
 * renderMarkdownList, for list entries, so nesting may go to any depth. Names grow with the place:
 * under "a", the second token is "a-1", the first entry of a list there "a-1-li0", and the first
 * block in that entry "a-1-li0-0".
 */
function renderMarkdownBlocks(tokens: Token[], key: string, streaming = false): ReactNode[] {
  return tokens.map((token, index) => {
    const name = `${key}-${index}`;
    return <Fragment key={name}>{renderBlock(token, name, streaming)}</Fragment>;
  });
}

function renderBlock(token: Token, key: string, streaming: boolean): ReactNode {
  switch (token.type) {
    case "space":
    // renderMarkdownList draws the box of a task from the entry itself, so drawing this token too
    // would show a second one.
    case "checkbox":
    case "def":
      return null;
    case "heading": {
      // HTML has only h1 to h6, so a depth of 0 becomes 1 and one of 8 becomes 6. The cast below
      // is for the type checker alone: the tag that is drawn follows the depth.
      const depth = Math.min(6, Math.max(1, token.depth));
      const Heading = `h${depth}` as "h1";
      return (
        <Heading className={`ap-md-h ap-md-h${depth}`}>{renderMarkdownInline(token.tokens, key)}</Heading>
      );
    }
    case "paragraph":
      return <p className="ap-md-p">{renderMarkdownInline(token.tokens, key)}</p>;
    case "text":
      // Entries of a tight list hold their words as such a token. Without inline tokens of its
      // own, its text is shown unchanged.
      return <p className="ap-md-p">{token.tokens ? renderMarkdownInline(token.tokens, key) : token.text}</p>;
    case "blockquote":
      return (
        <blockquote className="ap-md-quote">
          {renderMarkdownBlocks(token.tokens ?? [], key, streaming)}
        </blockquote>
      );
    case "hr":
      return <hr className="ap-md-hr" />;
    case "list":
      return renderMarkdownList(token as Tokens.List, key, streaming);
    case "table":
      return renderMarkdownTable(token as Tokens.Table, key);
    case "code":
      return <AnswerCode token={token as Tokens.Code} streaming={streaming} />;
    case "html":
      // React escapes strings, so the tags appear as they were written.
      return <p className="ap-md-p is-source">{token.text.trimEnd()}</p>;
    default:
      // A kind of token without a case here still shows its source, so nothing but blank text gets
      // lost.
      return token.raw.trim() ? <p className="ap-md-p">{token.raw}</p> : null;
  }
}

/**
 * A component and not a plain function like its neighbours, because it reads a context, and hooks
 * need a component.
 */
function AnswerCode({ token, streaming }: { token: Tokens.Code; streaming: boolean }): ReactNode {
  const { lang, text } = token;
  const isPlain = useContext(PlainMarkdown);
  // Takes away one line break at most: "a\n\n" keeps its first.
  const code = text.replace(/\n$/, "");
  if (!code.trim()) return null;
  if (isPlain) return <pre className="ap-md-code">{code}</pre>;
  // Without a language this asks for "", and CodeBlock gets "text". A kind that is found decides
  // for the canvas.
  const kind = canvasKindOf(lang ?? "");
  return kind ? (
    <CanvasBlock kind={kind} code={code} streaming={streaming} />
  ) : (
    <CodeBlock lang={lang || "text"} code={code} />
  );
}

function renderMarkdownList(token: Tokens.List, key: string, streaming = false): ReactNode {
  const items = token.items.map((item, index) => {
    const name = `${key}-li${index}`;
    return (
      <li key={name} className={item.task ? "ap-md-task" : undefined}>
        {item.task && (
          <input
            type="checkbox"
            className="ap-md-check"
            checked={item.checked ?? false}
            readOnly
            tabIndex={-1}
            aria-label={item.checked ? "Done" : "Open"}
          />
        )}
        {renderMarkdownBlocks(item.tokens, name, streaming)}
      </li>
    );
  });
  if (!token.ordered) return <ul className="ap-md-list ap-md-ul">{items}</ul>;
  // An empty start counts as 1, and 1 is what a browser assumes, so the attribute is left out for
  // it. A list that begins with "3." gets start 3.
  const start = Number(token.start === "" ? 1 : token.start);
  return (
    <ol className="ap-md-list ap-md-ol" start={start === 1 ? undefined : start}>
      {items}
    </ol>
  );
}

function renderMarkdownTable(token: Tokens.Table, key: string): ReactNode {
  // The name serves as the key of the cell and as the prefix for its inline parts: the first cell
  // of the third row ends in "-td2-0". A column without alignment gets no style.
  const cell = (Cell: "th" | "td", { tokens, align }: Tokens.TableCell, name: string) => (
    <Cell key={name} style={align ? { textAlign: align } : undefined}>
      {renderMarkdownInline(tokens, name)}
    </Cell>
  );
  return (
    <div className="ap-md-table-wrap">
      <table className="ap-md-table">
        <thead>
          <tr>{token.header.map((head, column) => cell("th", head, `${key}-th${column}`))}</tr>
        </thead>
        <tbody>
          {token.rows.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows have no other name than their place
            <tr key={index}>{row.map((data, column) => cell("td", data, `${key}-td${index}-${column}`))}</tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
