/** Mail that arrives in the test's mailbox as the mail system would bring it. */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { createTransport, type SendMailOptions } from "nodemailer";

const composer = createTransport({ streamTransport: true, buffer: true, newline: "windows" });
let delivered = 0;

export async function deliver(maildir: string, mail: SendMailOptions): Promise<void> {
  const { message } = await composer.sendMail({ to: "Tess Example <tester@example.com>", ...mail });
  delivered += 1;
  // Names sort in the order of delivery.
  await writeFile(path.join(maildir, "new", `${String(delivered).padStart(6, "0")}.test`), message as Buffer);
}
