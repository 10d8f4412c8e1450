/** What people and agents say to each other. Everybody has a conversation of their own with each agent. */
import type { MemberMessage } from "../../src/lib/agentTeam/records.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { type Question, streamAnswer } from "../models/ask.ts";
import type { Database, Migrations } from "../shared/database.ts";
import type { Agent } from "./agents.ts";
import { openAnswer, recordSpending } from "./spending.ts";
import { aboutAgent } from "./tasks/brief.ts";

export const chatMigrations: Migrations = {
  group: "run-chat",
  steps: [
    `CREATE TABLE run_messages (
       id INTEGER PRIMARY KEY,
       agent_id TEXT NOT NULL REFERENCES run_agents (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       -- 'user', 'agent'
       author TEXT NOT NULL,
       content TEXT NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX run_messages_by_talk ON run_messages (agent_id, account_id, id);`,
    // By which a message is known that is sent again, because no answer came.
    "ALTER TABLE run_messages ADD COLUMN draft_id TEXT",
  ],
};

const MOST_LISTED = 500;

/** The last ones, the oldest of them first. */
export const listMessages = (db: Database, account: Account, agentId: string, limit = MOST_LISTED) =>
  db
    .all<MemberMessage>(
      `SELECT id, author, content, created_at, draft_id FROM run_messages
       WHERE agent_id = ? AND account_id = ? ORDER BY id DESC LIMIT ?`,
      agentId,
      account.id,
      limit,
    )
    .reverse();

const addMessage = (
  db: Database,
  account: Account,
  agentId: string,
  author: MemberMessage["author"],
  content: string,
  draftId: string | null = null,
) =>
  db.run(
    `INSERT INTO run_messages (agent_id, account_id, author, content, created_at, draft_id)
     VALUES (?, ?, ?, ?, ?, ?)`,
    agentId,
    account.id,
    author,
    content,
    new Date().toISOString(),
    draftId,
  );

export const CHAT_SYSTEM = `You talk with somebody of your workspace, whose team you belong to. Answer briefly and to the point, in their language. Ask when something decisive is missing.
You can only write here. Larger work is handed to you as a task, on the page “Tasks”. Never claim that you sent, looked up or changed something, and invent no facts.`;

/** How much of the conversation the model sees. */
const REMEMBERED = 30;

/** Many models take only a question and an answer in turn. */
const answeredMessages = (messages: MemberMessage[]): NonNullable<Question["history"]> =>
  messages.flatMap(({ author, content }, index) => {
    const answer = messages[index + 1];
    if (author !== "user" || answer?.author !== "agent") return [];
    return [
      { role: "user", content },
      { role: "assistant", content: answer.content },
    ];
  });

/** Yields the answer in pieces. What was written of it stays, also when somebody leaves in the middle. */
export async function* answerMessage(
  services: Services,
  account: Account,
  agent: Agent,
  { message: prompt, draft_id: draftId }: { message: string; draft_id?: string | undefined },
  signal: AbortSignal,
): AsyncGenerator<{ delta: string }> {
  const { db } = services;
  const earlier = listMessages(db, account, agent.id, REMEMBERED);
  const place = draftId ? earlier.findIndex(({ draft_id }) => draft_id === draftId) : -1;
  const known = place >= 0 && earlier[place + 1];
  if (known && known.author === "agent") return yield { delta: known.content };
  const close = openAnswer(db, account.tenantId, agent);
  const history = answeredMessages(earlier);
  if (place < 0) addMessage(db, account, agent.id, "user", prompt, draftId);
  let answer = "";
  const question: Question = {
    system: `${CHAT_SYSTEM}\n\n${aboutAgent(agent)}`,
    history,
    prompt,
    signal,
    onCost: (usd) => recordSpending(db, account, agent.id, "chat", usd),
  };
  try {
    for await (const delta of streamAnswer(services, account, question)) {
      answer += delta;
      yield { delta };
    }
  } finally {
    close();
    if (answer.trim()) addMessage(db, account, agent.id, "agent", answer);
  }
}
