/** Runs as a process of its own, from `spawnControlPlane`. */
import { startControlPlane } from "../server.ts";
import { readSettings } from "../settings.ts";
import { QUICK } from "./quick.ts";

const { url } = await startControlPlane({ ...readSettings(process.env), ...QUICK });
console.log(`listening on ${url}`);
