import { randomInt } from "node:crypto";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { createServer } from "node:net";

/** The application's services open a few more beside theirs. */
const STEP = 10;

/**
 * For a program that is told its port. Systems hand out higher ones to whoever asks for any: another test's server
 * would take such a port before the program does. As long as this process lives, no other test gets the same one, in
 * whichever run: the UDP port of that number, which no program wants, is kept as a sign.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(12_000 / STEP, 32_000 / STEP) * STEP;
    const sign = createSocket("udp4").unref();
    const server = createServer();
    try {
      await once(sign.bind(port, "127.0.0.1"), "listening");
      await once(server.listen(port, "127.0.0.1"), "listening");
    } catch {
      sign.close();
      continue;
    }
    await once(server.close(), "close");
    return port;
  }
}
