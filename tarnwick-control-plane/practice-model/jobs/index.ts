/*
 * Answers a known question of the application by plain functions instead of a model. The system
 * text is tried against one table of patterns, and if none fits, the prompt against a second one.
 * The matched function gets the conversation, often narrowed to its prompt, and returns the answer
 * as text.
 */
import type { Conversation } from "../conversation.ts";
import { codeReview, commitMessage, pullRequestText } from "./changes.ts";
import { commandFile, migratedSkill, projectGuide, ruleFile, skillFile, subagentFile } from "./documents.ts";
import { completeLine, editSelection } from "./editing.ts";
import { mailReply } from "./mail.ts";
import { handoff, planLanes, shellCommand } from "./planning.ts";
import { commandSafety, judgePolicy, writeHook } from "./policies.ts";
import { describeImages, nextScreenAction } from "./screens.ts";

type Answer = (conversation: Conversation) => string;
/**
 * Lets functions that know just the prompt fit the tables; those that need more, like the images
 * or earlier answers, take the conversation directly.
 */
const fromPrompt =
  (answer: (prompt: string) => string): Answer =>
  ({ prompt }) =>
    answer(prompt);

/** Questions of the application to a model that want one answer in a certain form, by what their text says. */
const bySystemText: [RegExp, Answer][] = [
  [/You gate shell commands/, fromPrompt(commandSafety)],
  [/security\/safety hook/, fromPrompt(judgePolicy)],
  [/author Tarnwick\/Cursor agent hooks/, fromPrompt(writeHook)],
  [/author (?:Tarnwick\/)?Cursor project rules/, fromPrompt(ruleFile)],
  [/author agent skills/, fromPrompt(skillFile)],
  [/author agent subagent definitions/, fromPrompt(subagentFile)],
  [/slash-command prompt templates/, fromPrompt(commandFile)],
  [/convert legacy project rules/, fromPrompt(migratedSkill)],
  [/concise AGENTS\.md/, fromPrompt(projectGuide)],
  [/into a concise handoff/, fromPrompt(handoff)],
  [/You draft email replies/, fromPrompt(mailReply)],
  [/into ONE shell command/, fromPrompt(shellCommand)],
  [/pull[- ]request (?:descriptions?|texts?)/i, fromPrompt(pullRequestText)],
  [/commit messages?/i, fromPrompt(commitMessage)],
  [/code reviewer/i, fromPrompt(codeReview)],
  [
    /Reply with ONE JSON object and nothing else:/,
    ({ firstPrompt, answers }) => nextScreenAction(firstPrompt, answers),
  ],
  [/replaces the selection/, fromPrompt(editSelection)],
  [/inserted at the cursor/, fromPrompt(completeLine)],
];
/**
 * These patterns are anchored to the start, so the same words quoted further down a prompt don't
 * trigger them.
 */
const byPrompt: [RegExp, Answer][] = [
  [/^Split this implementation plan into/, fromPrompt(planLanes)],
  [
    /^The conversation between a user and a software agent below is about to be shortened/,
    fromPrompt(handoff),
  ],
  [/^Describe the attached image/, ({ images }) => describeImages(images)],
];

/** Undefined when the request isn't one of these jobs. */
export function answerJob(conversation: Conversation): string | undefined {
  const { system, prompt } = conversation;
  // The first match wins, so order counts within a table: a system text that fits both the pull
  // request and the commit message pattern is answered as a pull request.
  const job =
    bySystemText.find(([pattern]) => pattern.test(system)) ??
    byPrompt.find(([pattern]) => pattern.test(prompt));
  return job?.[1](conversation);
}
