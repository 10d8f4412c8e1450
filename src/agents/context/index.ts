/** Context that a prompt names with "@": parsed, gathered and put into text blocks. */
export { fetchPageText } from "../../services/web/index.ts";
export {
  appendBranchAndChatContext,
  buildBranchAndChatContext,
  type ChatLookup,
  MAX_CONVERSATION,
  setChatLookup,
} from "./branchAndChat.ts";
export {
  hasContextMentions,
  type MentionSet,
  parseBranchAndChatMentions,
  parseMentions,
} from "./mentions.ts";
export { readMentionFile, resolveMentions } from "./resolveMentions.ts";
export { buildWebContext } from "./webContext.ts";
