import type { Token } from "marked";
import { Fragment, type MouseEvent, type ReactNode, useContext, useState } from "react";
import { Icon } from "../../app/icons/Icon.tsx";
import { addToChat } from "../../services/addToChat.ts";
import { requestSettings } from "../../services/buses.ts";
import { openWebLink } from "../../services/openWebLink.ts";
import { PlainMarkdown } from "./plainMarkdown.ts";

export function renderMarkdownInline(tokens: Token[] | undefined, key: string): ReactNode[] {
  return (tokens ?? []).map((token, index) => {
    const name = `${key}-${index}`;
    return <Fragment key={name}>{renderToken(token, name)}</Fragment>;
  });
}

function renderToken(token: Token, key: string): ReactNode {
  const content = () => renderMarkdownInline("tokens" in token ? token.tokens : undefined, key);
  switch (token.type) {
    case "text":
      return token.tokens?.length ? content() : decodeEntities(token.text);
    case "strong":
      return <strong>{content()}</strong>;
    case "em":
      return <em>{content()}</em>;
    case "del":
      return <del>{content()}</del>;
    case "codespan":
      return <code className="ap-inline-code">{token.text}</code>;
    case "checkbox":
      return null;
    case "br":
      return <br />;
    case "link":
      return (
        <AnswerLink href={token.href} title={token.title ?? undefined} text={token.text}>
          {content()}
        </AnswerLink>
      );
    case "image":
      return <AnswerImage src={token.href} title={token.title ?? undefined} text={token.text} />;
    case "escape":
    case "html":
      return token.text;
    default:
      return token.raw;
  }
}

const OPENED = /^(https?|mailto):/i;

const OWN = "tarnwick://";

/**
 * What an answer can lead to in the window itself: a page of the settings, or a prompt that it suggests. That goes
 * into the message field as it is read, and nowhere without the user.
 */
function leadOf(place: string, text: string): (() => void) | null {
  const [, page] = /^settings\/([a-z]+)$/.exec(place) ?? [];
  if (page) return () => requestSettings(page);
  return place === "say" ? () => addToChat(text) : null;
}

interface AnswerLinkProps {
  href: string;
  title?: string;
  /** As it is written. */
  text: string;
  children: ReactNode;
}

/** Opens outside the window. What is no address of the web, such as a path, stays text. */
function AnswerLink({ href, title, text, children }: AnswerLinkProps) {
  const isPlain = useContext(PlainMarkdown);
  const lead = !isPlain && href.startsWith(OWN) && leadOf(href.slice(OWN.length), text);
  if (lead)
    return (
      <button type="button" className="ap-link" onClick={lead}>
        {children}
      </button>
    );
  if (!OPENED.test(href)) return <span title={title ?? href}>{children}</span>;
  const open = (event: MouseEvent) => {
    event.preventDefault();
    openWebLink(href);
  };
  return (
    <a className="ap-link" href={href} title={title} target="_blank" rel="noopener noreferrer" onClick={open}>
      {children}
    </a>
  );
}

/** Addresses of images that the user has asked for: they stay when their part of the thread is drawn again. */
const allowedImages = new Set<string>();

/** An address of the web can carry what the agent has read, so it is asked for only when the user wants the image. */
function AnswerImage({ src, title, text }: { src: string; title?: string; text: string }) {
  const [, setAllowed] = useState(false);
  if (useContext(PlainMarkdown)) return text;
  if (/^data:image\//i.test(src) || allowedImages.has(src)) {
    return <img className="ap-md-img" src={src} alt={text} title={title} />;
  }
  const address = /^https?:/i.test(src) && URL.parse(src);
  if (!address) return text;
  const show = (event: MouseEvent) => {
    // It may stand in a link.
    event.preventDefault();
    event.stopPropagation();
    allowedImages.add(src);
    setAllowed(true);
  };
  return (
    <button type="button" className="ap-md-blocked-img" data-tip={src.slice(0, MAX_TIP)} onClick={show}>
      <Icon name="image" size={13} />
      {text.trim() && `${text.trim()} · `}Show image from {address.host}
    </button>
  );
}

const MAX_TIP = 300;

let decoder: HTMLTextAreaElement | undefined;

/** "&nbsp;" and its like are characters, not tags. Without the ";" they are parts of addresses, as "&copy=1". */
const decodeEntities = (text: string): string =>
  text.replace(/&#?\w+;/g, (entity) => {
    decoder ??= document.createElement("textarea");
    decoder.innerHTML = entity;
    const { value } = decoder;
    // Browsers also know beginnings of names.
    return value.length > 1 && value.endsWith(";") ? entity : value;
  });
