/**
 * Replaces "&" first: later, it would turn the "&lt;" made from "<" into "&amp;lt;".
 */
export const escapeHtmlText = (text: string): string =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

export const escapeHtmlAttr = (text: string): string => escapeHtmlText(text).replaceAll('"', "&quot;");
