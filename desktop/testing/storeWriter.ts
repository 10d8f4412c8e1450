/**
 * Writes to every store of the shell until it is killed: `node storeWriter.ts <first number> <user-data folders>`.
 * Prints "<folder> <number>" once all stores of a folder hold the number.
 */
import path from "node:path";
import { createFakeKeychain } from "../../system/testing/fakeKeychain.ts";
import { registerSecretIpc } from "../ipc/secrets.ts";
import { registerSessionIpc } from "../ipc/sessions.ts";
import { createMailAccounts } from "../mail/accounts.ts";
import { createFakeHost } from "./fakePlatform.ts";

const [first, ...folders] = process.argv.slice(2);
const filler = "x".repeat(300_000);

async function write(userData: string): Promise<void> {
  const host = createFakeHost({ userData });
  host.platform.safeStorage = createFakeKeychain();
  registerSessionIpc(host.platform);
  registerSecretIpc(host.platform);
  const mailFile = path.join(userData, "mail-accounts.json");
  const accounts = createMailAccounts(mailFile, host.platform.safeStorage, async () => {});
  for (let number = Number(first); ; number++) {
    const stored = await Promise.all([
      host.invoke(null, "sessions:write", "1", JSON.stringify({ number, filler, end: number })),
      host.invoke(null, "secret:set", "NUMBER", String(number)),
      accounts.remove("unknown").then(() => true),
    ]);
    if (!stored.every(Boolean)) throw new Error("a store refused the write");
    console.log(`${userData} ${number}`);
  }
}

await Promise.all(folders.map(write));
