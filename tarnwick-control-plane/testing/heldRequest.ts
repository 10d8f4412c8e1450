import { request } from "node:http";
import { text } from "node:stream/consumers";

/** A POST whose last letters are kept back. `finish` sends them and tells the answer. */
export async function holdRequest(address: string, headers: Record<string, string>, body: string, kept = 1) {
  const answer = Promise.withResolvers<{ status: number; body: string }>();
  answer.promise.catch(() => {});
  const length = { "content-length": String(Buffer.byteLength(body)) };
  const held = request(address, { method: "POST", headers: { ...headers, ...length } });
  held.on("error", answer.reject);
  held.on("response", async (reply) =>
    answer.resolve({ status: reply.statusCode ?? 0, body: await text(reply) }),
  );
  await new Promise<void>((resolve) => held.write(body.slice(0, -kept), () => resolve()));
  // Its first look at who sends this.
  await new Promise((resolve) => setTimeout(resolve, 50));
  return {
    answer: answer.promise,
    finish() {
      held.end(body.slice(-kept));
      return answer.promise;
    },
  };
}
