/** The task of a run that goes on with a conversation held here. */

const CONTEXT =
  "\n\nContext from the local conversation this came from (most recent part):\n<local_conversation>\n";

export const taskWithConversation = (task: string, transcript: string): string =>
  `${task}${CONTEXT}${transcript}\n</local_conversation>`;

/** The user's own words. */
export const taskWithoutConversation = (prompt: string): string => prompt.split(CONTEXT, 1)[0] as string;
