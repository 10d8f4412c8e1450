/** Reading what a language model wrote around the part that was asked for. */

/** The object between the first "{" and the last "}". null without braces; throws when it is no JSON. */
export function jsonInText(text: string): unknown {
  const start = text.indexOf("{");
  const end = text.lastIndexOf("}");
  return start === -1 || end < start ? null : (JSON.parse(text.slice(start, end + 1)) as unknown);
}

/** Takes off a code fence that encloses the whole text. */
export function withoutCodeFence(text: string): string {
  const fenced = /^\s*(`{3,})[^\n`]*\n([\s\S]*?)\n?\1\s*$/.exec(text);
  return (fenced?.[2] ?? text).trim();
}

/** "Here is the message:", which small models say first, and no title ends so. */
export const withoutAnnouncement = (text: string): string => text.replace(/^\s*[^\n]*:[ \t]*\n\s*(?=\S)/, "");

/** For places that show plain text: models emphasize words all the same. */
export const withoutEmphasis = (text: string): string =>
  text
    .replace(/\*\*(\S|\S.*?\S)\*\*/g, "$1")
    .replace(/(?<![\w*])\*([^\s*]|[^\s*][^*\n]*[^\s*])\*(?![\w*])/g, "$1");
