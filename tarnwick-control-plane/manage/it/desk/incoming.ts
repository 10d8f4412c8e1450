/** Requests for help that come by mail, and the answers of those who asked. */
import { type Account, findMember, listMembers } from "../../../accounts/accounts.ts";
import type { Services } from "../../../group.ts";
import type { IncomingMail } from "../../../mail/incoming.ts";
import { notify } from "../../../notifications/notifications.ts";
import { membersWith } from "../../../rights/roles.ts";
import type { Database } from "../../../shared/database.ts";
import { askFirstResponder } from "../agentHelp.ts";
import { addComment } from "../comments.ts";
import { addIssueFile } from "../issueFiles.ts";
import { createIssue, getIssue, type Issue } from "../issues.ts";
import { ownerOf, requireProject } from "../projects.ts";
import { ownWords } from "./ownWords.ts";
import { type Desk, findOpenDesk, noteUnread, readDesk, splitAddress } from "./settings.ts";
import { continueThread, findThread, isKnownMail, rememberMail } from "./threads.ts";

/**
 * The same shape for both ways in, by mail and from the help page.
 */
export interface Request {
  title: string;
  text: string;
  email: string;
  /** Null: somebody from outside the workspace. */
  member: Account | null;
}

/** Makes an issue of it and answers with a receipt. */
export const fileRequest = (services: Services, projectId: string, request: Request): string =>
  services.db.transaction(() => {
    // The issue, the job for its receipt and the notifications are stored together or not at all.
    // The callers open a transaction around this one for their own rows.
    const { title, text, email, member } = request;
    const owner = ownerOf(services.db, projectId);
    // The form has checked its lengths, but a mail can have any, so both are cut here. A subject
    // of spaces alone trims to nothing and becomes "(no subject)".
    const id = createIssue(services.db, requireProject(services.db, owner, projectId), {
      title: title.trim().slice(0, 200) || "(no subject)",
      description: text.trim().slice(0, 20_000),
      type: "request",
      creator: member,
      requester_email: email,
    });
    const { id: accountId, tenantId } = owner;
    services.jobs.start("it-receipt", { accountId, tenantId, input: { issueId: id } });
    tellWorkers(services.db, id, "New request", member);
    // The issue was made a few steps above in the same transaction, which is what the cast relies
    // on.
    askFirstResponder(services, readDesk(services.db, projectId), getIssue(services.db, id) as Issue);
    return id;
  });

/** Members of the workspace and of the domains that the desk serves as well. */
export function mayAsk(db: Database, desk: Desk, email: string): boolean {
  // The domain is compared in lower case and as a whole, so a subdomain of an allowed domain
  // doesn't count.
  const [, domain] = splitAddress(email.toLowerCase());
  return desk.allowed_domains.includes(domain) || memberAt(db, desk.projectId, email) !== null;
}

export const memberAt = (db: Database, projectId: string, email: string): Account | null =>
  findMember(db, ownerOf(db, projectId).tenantId, email) ?? null;

export function defineDeskMail(services: Services): void {
  // Answers true when the mail was taken, and false when it was left alone. The first recipient
  // that leads to an issue or a desk decides, so a mail to two desks becomes one request.
  services.mail.onIncoming(async (mail) => {
    // An answer to a machine could go back and forth forever.
    if (mail.isAutomatic || mail.isForged) return false;
    for (const { address } of [...mail.to, ...mail.cc]) {
      // "ops" gives a name without a token, a new request; "ops.0123456789" gives both, an answer.
      // An address outside the mailbox gives neither.
      const [name = "", token] = tagOf(services, address)?.split(".") ?? [];
      const issue = token ? getIssue(services.db, findThread(services.db, token) ?? "") : undefined;
      if (issue) return takeAnswer(services, issue, mail);
      // A token that leads to no issue doesn't fall back to a new request at the desk.
      const desk = name && !token ? findOpenDesk(services.db, name) : undefined;
      if (desk) return takeRequest(services, desk, mail);
    }
    return false;
  });
}

/** "ops" for "support+ops@example.com", when the mailbox is "support@example.com". */
function tagOf({ settings }: Services, address: string): string | undefined {
  const [ownUser, ownDomain] = splitAddress(settings.mail?.address.toLowerCase() ?? "");
  const [user, domain] = splitAddress(address);
  // For "support+ops" the own part has 7 characters, so the cut is at 7 + 1 = 8, behind the plus.
  return domain === ownDomain && user.startsWith(`${ownUser}+`) ? user.slice(ownUser.length + 1) : undefined;
}

async function takeRequest(services: Services, desk: Desk, mail: IncomingMail): Promise<boolean> {
  const { db } = services;
  const { projectId } = desk;
  const email = mail.from.address;
  // This comes before the question of vouching, so the note names the reason that would remain
  // even with a vouched sender.
  if (!mayAsk(db, desk, email)) {
    noteUnread(db, desk, `${email} is neither of this workspace nor of a domain that may write to the desk.`);
    return false;
  }
  // The sender's address decides who may ask and which member counts as the author, so it has to
  // be confirmed first.
  if (!mail.isVouched) {
    noteUnread(db, desk, `The mail server doesn't say whether ${email} is really the sender.`);
    return false;
  }
  const request = { title: mail.subject, text: mail.text, email, member: memberAt(db, projectId, email) };
  return takeOnce(services, projectId, mail, () => fileRequest(services, projectId, request));
}

/** Whoever knows the address was sent it, or was given it by somebody who was. */
async function takeAnswer(services: Services, issue: Issue, mail: IncomingMail): Promise<boolean> {
  const { db } = services;
  const email = mail.from.address;
  // Done ahead of takeOnce, because what runs in its transaction can't wait for anything.
  const text = await ownWords(mail.text);
  return takeOnce(services, issue.project_id, mail, () => {
    // Without the mail server's word the answer is still kept, but not under a member's name.
    const author = mail.isVouched ? memberAt(db, issue.project_id, email) : null;
    addComment(db, issue.id, {
      author_user_id: author?.id ?? null,
      source: "email",
      body: email === issue.requester_email ? text : `From ${email}:\n\n${text}`,
    });
    tellWorkers(db, issue.id, "New answer", author);
    return issue.id;
  });
}

/** A message may come again when the process died while it was being taken. */
async function takeOnce(
  { db, files }: Services,
  projectId: string,
  mail: IncomingMail,
  take: () => string,
): Promise<boolean> {
  // True, as the mail has been dealt with already and needs nothing more.
  if (isKnownMail(db, projectId, mail.messageId)) return true;
  const owner = ownerOf(db, projectId);
  // Storing files has to be awaited, so it happens before the transaction. Their ids are collected
  // in order to take them back if something fails.
  const stored: string[] = [];
  try {
    for (const { name, contentType, content } of mail.attachments) {
      const file = { name, contentType, module: "it", visibility: "workspace" } as const;
      stored.push((await files.store(owner, file, content)).id);
    }
    // The message id is remembered together with what the mail led to. If this fails, neither
    // stays, and the mail can be taken in full when it comes again.
    db.transaction(() => {
      const issueId = take();
      for (const file of stored) addIssueFile(db, issueId, file);
      rememberMail(db, projectId, mail.messageId);
      continueThread(db, issueId, mail.messageId);
    });
  } catch (error) {
    // The rollback covers rows in the database, not stored files, so these are removed by hand.
    // The error goes on to the caller, as the mail wasn't taken.
    for (const file of stored) files.remove(file, "it");
    throw error;
  }
  return true;
}

/** Whoever works on the issue, else the managers; not who has written. */
function tellWorkers(db: Database, issueId: string, what: string, author: Account | null): void {
  const { project_id, key, title, assignee_user_id } = getIssue(db, issueId) as Issue;
  const { tenantId } = ownerOf(db, project_id);
  // Who had it may have left.
  const worker = listMembers(db, tenantId).find(({ id }) => id === assignee_user_id);
  // Managers hear of it when nobody is assigned or the assignee is no longer a member.
  const told = worker ? [worker] : membersWith(db, tenantId, "manager");
  const target = { module: "manage", kind: "issue", id: issueId } as const;
  for (const { id } of told) {
    // A manager who asks by mail gets no notification of it, while the other managers do. For
    // somebody from outside the author is null, so nobody is skipped.
    if (id !== author?.id) notify(db, id, { title: `${what}: ${key}`, body: title, target });
  }
}
