/** Mail that arrives in the test's mailbox as the mail system would bring it. */
import { rename, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { createTransport, type SendMailOptions } from "nodemailer";

const composer = createTransport({ streamTransport: true, buffer: true, newline: "windows" });
let delivered = 0;

/** `at`: when it came, instead of now. */
export async function deliver(maildir: string, mail: SendMailOptions, at = new Date()): Promise<void> {
  const { message } = await composer.sendMail({ to: "Tess Example <tester@example.com>", ...mail });
  delivered += 1;
  // Names sort in the order of delivery.
  const name = `${String(delivered).padStart(6, "0")}.test`;
  // The server takes what lies in "new" away at once.
  const coming = path.join(maildir, name);
  await writeFile(coming, message as Buffer);
  await utimes(coming, at, at);
  await rename(coming, path.join(maildir, "new", name));
}
