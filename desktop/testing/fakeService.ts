/** A service for supervisor tests: `node fakeService.ts <port> <file for process ids> [options as JSON]`. */
import { appendFileSync } from "node:fs";
import { createServer } from "node:http";
import { takeSecrets } from "../../system/handedSecrets.ts";
import { heldSockets } from "../../system/heldPort.ts";

await takeSecrets();
const [port, pidFile = "", optionsJson = "{}"] = process.argv.slice(2);
const { startMs = 0, endMs = 0 } = JSON.parse(optionsJson) as { startMs?: number; endMs?: number };
const { TARNWICK_ORCH_BUILD: build, TARNWICK_INSTANCE: instance, OSTREL_MODELS_TOKEN: token } = process.env;

appendFileSync(pidFile, `${process.pid}\n`);
console.log("service speaking");
const server = createServer((_request, response) => {
  response.end(JSON.stringify({ build, instance, pid: process.pid, token }));
});
server.on("error", () => process.exit(1));
setTimeout(
  () => server.listen(heldSockets(process.env)[0] ?? { port: Number(port), host: "127.0.0.1" }),
  startMs,
);
// Goes on answering while it ends.
process.on("SIGTERM", () => setTimeout(() => process.exit(0), endMs));
