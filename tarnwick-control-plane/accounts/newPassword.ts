/**
 * "./tarnwick server new-password ada@example.com": the way back in for an owner, to whom nobody can send a link.
 * Whoever may read the server's data could change it anyway.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { messageOf } from "../../src/lib/messageOf.ts";
import { readSettings } from "../settings.ts";
import { openDatabase } from "../shared/database.ts";
import { newHumanCode } from "../shared/ids.ts";
import { accountMigrations } from "./accounts.ts";
import { ticketMigrations } from "./deviceTickets.ts";
import { setPassword } from "./passwords.ts";
import { tokenMigrations } from "./tokens.ts";

async function giveNewPassword(email: string): Promise<string> {
  const settings = readSettings(process.env);
  const folder = settings.dataFolder ?? "";
  const file = path.join(folder, "control-plane.sqlite");
  // Checked before openDatabase, so that a wrong folder ends in a message that names it.
  if (!existsSync(file))
    throw new Error(`There is no server's data in ${folder}. Run this as the user who runs the server.`);
  // setPassword also deletes from the tokens and device_tickets tables, so their migrations are
  // needed here besides those of the accounts.
  const db = openDatabase(file, [accountMigrations, tokenMigrations, ticketMigrations]);
  try {
    const account = db.get<{ id: string; name: string }>(
      "SELECT id, name FROM accounts WHERE email = ? AND ended_at IS NULL",
      email,
    );
    if (!account) throw new Error(`Nobody has an account with the address “${email}” here.`);
    const password = newHumanCode(4);
    // No sign-in is named to be kept, so all of the account's tokens go in the same transaction
    // that stores the new password. The database gets only the hash: the text returned below has
    // to carry the password itself.
    await setPassword({ db, settings }, account.id, password, {});
    return `${account.name}'s new password: ${password}\nIt can be changed on the account page. All browsers and computers were signed out.`;
  } finally {
    db.close();
  }
}

try {
  console.log(await giveNewPassword(process.argv[2] ?? ""));
} catch (error) {
  console.error(messageOf(error));
  // Setting the code, unlike calling process.exit, lets pending output and the event loop finish,
  // and a calling script still sees the failure.
  process.exitCode = 1;
}
