/** A service for supervisor tests: `node fakeService.ts <port> <file for process ids> [options as JSON]`. */
import { appendFileSync } from "node:fs";
import { createServer } from "node:http";
import { takeSecrets } from "../../system/handedSecrets.ts";
import { heldSockets } from "../../system/heldPort.ts";

await takeSecrets();
const [port, pidFile = "", optionsJson = "{}"] = process.argv.slice(2);
const options = JSON.parse(optionsJson) as { startMs?: number; endMs?: number; failsWith?: number };
const { startMs = 0, endMs = 0, failsWith } = options;
const { TARNWICK_ORCH_BUILD: build, TARNWICK_INSTANCE: instance, OSTREL_MODELS_TOKEN: token } = process.env;

// Appending keeps the ids of earlier starts, one on each line, and coming before the exit below it
// lists failed starts too.
appendFileSync(pidFile, `${process.pid}\n`);
console.log("service speaking");
if (failsWith) {
  console.error("[service] no room for the data\n    at somewhere");
  process.exit(failsWith);
}
const server = createServer((_request, response) => {
  response.end(JSON.stringify({ build, instance, pid: process.pid, token }));
});
// A port that is already taken ends the process with code 1.
server.on("error", () => process.exit(1));
// A held socket takes precedence over the port from the command line. During `startMs` the process
// is alive but doesn't listen yet.
setTimeout(
  () => server.listen(heldSockets(process.env)[0] ?? { port: Number(port), host: "127.0.0.1" }),
  startMs,
);
// Goes on answering while it ends.
process.on("SIGTERM", () => setTimeout(() => process.exit(0), endMs));
