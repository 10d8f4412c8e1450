/** A company of 300 people after a year, in a database of its own. */
import * as Y from "yjs";
import { type Account, findAccount } from "../../tarnwick-control-plane/accounts/accounts.ts";
import { issueToken } from "../../tarnwick-control-plane/accounts/tokens.ts";
import { createDocument } from "../../tarnwick-control-plane/documents/records.ts";
import { addUpdate } from "../../tarnwick-control-plane/documents/sharedText.ts";
import { createFolder } from "../../tarnwick-control-plane/drive/folders.ts";
import type { Services } from "../../tarnwick-control-plane/group.ts";
import { createIssue } from "../../tarnwick-control-plane/manage/it/issues.ts";
import { createProject } from "../../tarnwick-control-plane/manage/it/projects.ts";
import { notify } from "../../tarnwick-control-plane/notifications/notifications.ts";
import { addItem } from "../../tarnwick-control-plane/rights/items.ts";
import { newId } from "../../tarnwick-control-plane/shared/ids.ts";
import { createChannel, directMessageOf, join } from "../../tarnwick-control-plane/spaces/channels.ts";
import { addMessage } from "../../tarnwick-control-plane/spaces/writing.ts";

/**
 * createCompany fills the database step by step and returns the members with their tokens and the
 * ids of channels and projects. The order counts: members come first because the later steps draw
 * authors from them, and folders come before the documents and files put into them. One generator
 * of random numbers serves all steps, so an added or moved draw changes everything after it. Large
 * amounts are written in transactions of many rows. At the end a day of traces goes to the
 * telemetry service.
 */
const PEOPLE = 300;
const CHANNELS = 400;
/** For each person. */
const DIRECT_CONVERSATIONS = 20;
const NOTICES = 1000;
const MESSAGES = 2_000_000;
const PROJECTS = 20;
const ISSUES = 100_000;
const FOLDERS = 2000;
const DOCUMENTS = 40_000;
const FILES = 60_000;
const YEAR_MS = 365 * 24 * 3600_000;
const MINUTE_MS = 60_000;
const DAY_MINUTES = 24 * 60;
const SERVICES = 20;
const OPERATIONS = 25;

const SYLLABLES = "ba ce di fo gu ha je ki lo mu na pe qui ro su ta ve wi xo yu za".split(" ");
const COMMON =
  "the build of release fails again please look at invoice server door coffee monday thanks".split(" ");

/** The same company each time. */
function createDice(seed = 1) {
  let state = seed;
  return (sides: number): number => {
    // Math.imul keeps the product within 32 bits, where a plain multiplication would lose its low
    // digits. The mask leaves 31 bits, so the quotient below stays under 1 and the result under
    // `sides`. From seed 1 the state becomes 1103527590, about 0.514 of the range: 2 for four
    // sides, 154 for 300.
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    return Math.floor((state / 0x80000000) * sides);
  };
}

export interface Member {
  account: Account;
  sessionId: string;
  token: string;
}

export interface Company {
  members: Member[];
  channels: string[];
  projects: string[];
}

export async function createCompany({ db, telemetry }: Services, owner: Account): Promise<Company> {
  const dice = createDice();
  // The list must not be empty. The cast would hide the undefined that comes out then.
  const pick = <T>(list: readonly T[]): T => list[dice(list.length)] as T;
  // 21 syllables in three places make 9,261 different words.
  const rareWord = () => pick(SYLLABLES) + pick(SYLLABLES) + pick(SYLLABLES);
  // dice(4) is 0 once in four times, so about a quarter of the words are common ones and the rest
  // rare.
  const write = (words: number) =>
    Array.from({ length: words }, () => (dice(4) ? rareWord() : pick(COMMON))).join(" ");

  // Each row copies tenant and password hash from the owner's, so the owner has to be in the table
  // already. The new account's id also serves as grant id and session id.
  const members = Array.from({ length: PEOPLE }, (_, n): Member => {
    const id = newId("acc");
    // Hashing a password for each of them would take minutes.
    db.run(
      `INSERT INTO accounts (id, tenant_id, email, name, role, password, created_at)
       SELECT ?, tenant_id, ?, ?, 'member', password, created_at FROM accounts WHERE id = ?`,
      id,
      `person${n}@example.com`,
      `Person ${n}`,
      owner.id,
    );
    const token = issueToken(db, { accountId: id, kind: "api", grantId: id, label: "Bench" });
    return { account: findAccount(db, id) as Account, sessionId: id, token };
  });

  const start = Date.now() - YEAR_MS;
  const channels = db.transaction(() =>
    Array.from({ length: CHANNELS }, (_, n) => {
      const channel = { name: `channel ${n}`, private: false, topic: "", member_ids: [] };
      const { id } = createChannel(db, pick(members).account, channel);
      // The draws can hit the same person twice, so a channel gets at most 40 people this way,
      // often fewer.
      for (let each = 0; each < 40; each++) join(db, pick(members).account.id, id);
      return id;
    }),
  );
  // 200 transactions of 10,000 messages: a commit for each message would be far slower. The inner
  // loop doesn't look at the total, which therefore has to be a multiple of 10,000.
  for (let from = 0; from < MESSAGES; from += 10_000)
    db.transaction(() => {
      for (let n = from; n < from + 10_000; n++) {
        // Spreads the messages evenly over the year, one every 15,768 ms.
        const at = start + (n / MESSAGES) * YEAR_MS;
        const { account } = pick(members);
        // The id is the time in microseconds, so ids rise with time and don't repeat. At about 16
        // digits they still fit exactly into a number.
        addMessage(db, {
          id: Math.floor(at * 1000),
          tenant_id: owner.tenantId,
          channel_id: pick(channels),
          thread_root_id: null,
          author_id: account.id,
          author_name: account.name,
          author_kind: "user",
          body: write(12),
          created_at: new Date(at).toISOString(),
        });
      }
    });
  db.transaction(() => {
    for (const { account } of members) {
      // A partner can be drawn twice, so 20 is the most a person starts, not a fixed number.
      for (let n = 0; n < DIRECT_CONVERSATIONS; n++)
        directMessageOf(db, owner.tenantId, [account.id, pick(members).account.id]);
      for (let n = 0; n < NOTICES; n++) {
        // The same calculation as for the message ids, with a drawn number in place of `n`. It has
        // to stay the same, or the notices would point to messages that don't exist.
        const id = String(Math.floor((start + (dice(MESSAGES) / MESSAGES) * YEAR_MS) * 1000));
        notify(db, account.id, {
          title: "Somebody mentioned you",
          target: { module: "spaces", kind: "message", id },
        });
      }
    }
  });
  const week = 7 * 24 * 3600_000;
  // Message ids are microseconds, so a time in the same unit works as a reading mark. Everything
  // from the last week stays unread, about 38,000 messages over all channels.
  db.run("UPDATE spaces_members SET last_read_id = ?", (Date.now() - week) * 1000);

  const projects = Array.from({ length: PROJECTS }, (_, n) =>
    createProject(db, owner, `P${n}`, `Project ${n}`),
  );
  db.transaction(() => {
    for (let n = 0; n < ISSUES; n++) {
      const issue = { title: write(6), description: write(40), creator: pick(members).account };
      createIssue(db, pick(projects), issue);
    }
    // Most of a year's work is done.
    db.run("UPDATE it_issues SET status = 'done' WHERE number % 4 > 0");
  });

  const folders = db.transaction(() =>
    Array.from({ length: FOLDERS }, (_, n) => {
      // Every third folder is private, beginning with the first.
      const visibility = n % 3 ? "workspace" : "private";
      const { account } = pick(members);
      return {
        account,
        id: createFolder(db, account, { name: `Folder ${n}`, parentId: null, visibility }).id,
      };
    }),
  );
  // Like the messages, in steps that must divide the total.
  for (let from = 0; from < DOCUMENTS; from += 1000)
    db.transaction(() => {
      for (let n = from; n < from + 1000; n++) {
        const { account, id: folderId } = pick(folders);
        const { id } = createDocument(db, account, { title: write(4), folderId, visibility: "private" });
        // A fresh document for each text, so its encoded state is one update that holds the whole
        // body.
        const text = new Y.Doc();
        text.getText("body").insert(0, write(60));
        addUpdate(db, id, Y.encodeStateAsUpdate(text));
      }
    });

  db.transaction(() => {
    for (let n = 0; n < FILES; n++) {
      const { account, id: parentId } = pick(folders);
      const id = newId("item");
      // The item and the row in `files` share one id, and the item carries the place in the
      // folder.
      addItem(db, { id, owner: account, parentId });
      db.run(
        `INSERT INTO files VALUES (?1, ?2, ?3, ?4, 100000, 'image/png', 'drive', 'private', 'clean', ?5, NULL, 1, 0)`,
        id,
        owner.tenantId,
        account.id,
        `${write(2)}.png`,
        new Date(start).toISOString(),
      );
      // The file's id fills the first two columns, since `?1` is used twice.
      db.run("INSERT INTO drive_versions VALUES (?1, ?1, 1, 1)", id);
    }
  });

  // Views over a day read what is counted in ten minutes, so one request of each kind a minute makes as much of them.
  const now = Date.now();
  for (let minute = 0; minute < DAY_MINUTES; minute++) {
    // Nanoseconds since 1970 have 19 digits, too many for a number to hold exactly, hence BigInt.
    const at = BigInt(now - minute * MINUTE_MS) * 1_000_000n;
    // Pads to two digits a byte, so a trace id has 32 and a span id 16. The trace numbers run from
    // 1 to 720,000 without repeating; the 1 added to them avoids the id of zeros, which the
    // tracing standard calls invalid. Span ids repeat from trace to trace, which does no harm with
    // one span in each.
    const hex = (bytes: number, n: number) => n.toString(16).padStart(bytes * 2, "0");
    const resourceSpans = Array.from({ length: SERVICES }, (_, service) => ({
      resource: { attributes: [{ key: "service.name", value: { stringValue: `service ${service}` } }] },
      scopeSpans: [
        {
          spans: Array.from({ length: OPERATIONS }, (_, operation) => ({
            traceId: hex(16, (minute * SERVICES + service) * OPERATIONS + operation + 1),
            spanId: hex(8, operation + 1),
            name: `GET /operation/${operation}`,
            kind: 2,
            startTimeUnixNano: String(at),
            endTimeUnixNano: String(at + BigInt(1 + dice(900)) * 1_000_000n),
          })),
        },
      ],
    }));
    const body = Buffer.from(JSON.stringify({ resourceSpans }));
    // Waits for each minute's 500 spans before the next body is built, so the requests don't pile
    // up.
    await telemetry.ask("take", owner.tenantId, { signal: "traces", body, isGzip: false, isJson: true });
  }
  return { members, channels, projects: projects.map(({ id }) => id) };
}
