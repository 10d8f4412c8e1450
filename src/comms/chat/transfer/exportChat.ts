/** A chat on its way out: as a file that keeps everything, or as a text to read. */
import type { ChatNode, ChatPane, ChatRecord } from "../records/chatRecord.ts";
import { activeBranch } from "../records/messageTree.ts";

interface ChatExport {
  format: "tarnwick.chat";
  version: 1;
  chat: ChatRecord;
}

/**
 * `writer` is set to undefined on a copy, and JSON.stringify leaves out keys that are undefined,
 * so the file has no such key and the chat itself stays as it was.
 */
export function serializeChatExport(chat: ChatRecord): string {
  const file: ChatExport = { format: "tarnwick.chat", version: 1, chat: { ...chat, writer: undefined } };
  return JSON.stringify(file, null, 2);
}

type ModelLabel = (modelId: string) => string;

/** The branches that are shown, pane after pane. */
export function chatToMarkdown({ title, panes }: ChatRecord, modelLabel: ModelLabel): string {
  // A chat with one pane gets no pane heading; with two or more, the headings count from 1.
  const parts = panes.flatMap((pane, index) => [
    ...(panes.length > 1 ? [`## ${index + 1}. ${modelLabel(pane.model)}`] : []),
    ...activeBranch(pane).flatMap((node) => messageParts(node, pane, modelLabel)),
  ]);
  // Parts stand a blank line apart. Trimming first means that an empty last message still leaves
  // exactly one newline at the end.
  return `${[`# ${title}`, ...parts].join("\n\n").trimEnd()}\n`;
}

/**
 * An assistant's empty content is left out only when an error takes its place. An error of several
 * lines gets the quote mark on each of them, as "a\nb" becomes "> a\n> b".
 */
function messageParts(node: ChatNode, pane: ChatPane, modelLabel: ModelLabel): string[] {
  const hidden = node.hidden ? " _(hidden from context)_" : "";
  if (node.role === "user") return [`**You**${hidden}`, node.content];
  const model = modelLabel(node.model || pane.model);
  const label = node.personaName ? `${node.personaName} · ${model}` : model;
  const sources = (node.sources ?? []).map(({ n, title, url }) => `[${n}] ${title}${url ? ` — ${url}` : ""}`);
  return [
    `**${label}**${hidden}`,
    ...(node.content || !node.error ? [node.content] : []),
    ...(node.error ? [`> ${node.error.replaceAll("\n", "\n> ")}`] : []),
    ...(sources.length ? [sources.join("\n")] : []),
  ];
}
