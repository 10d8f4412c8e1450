/** Which specs are taken. Members that the application doesn't know yet are kept. */
import { z } from "zod";
import { MACHINE_SIZES } from "../../src/lib/cloudRuns/records.ts";

const command = z.string().max(20_000, "The command is too long.");
/** Whatever begins with a hyphen would be an option of git. */
const gitWord = (what: string) =>
  z
    .string()
    .trim()
    .max(1000)
    .regex(/^(?!-)[^\p{Cc}]*$/u, `${what} can't begin with a hyphen.`);
/** Everything that a run clones lies beside each other in the run's own folder. */
const folder = z
  .string()
  .trim()
  .max(500)
  .refine(
    (text) => !/^[/\\]|(^|[/\\])\.\.([/\\]|$)|\p{Cc}/u.test(text),
    "Give a folder inside the workspace.",
  );

const repository = z.looseObject({
  url: gitWord("An address").min(1, "Give the repository's address."),
  branch: gitWord("A branch").default(""),
  path: folder.default(""),
});
const host = z
  .string()
  .trim()
  .toLowerCase()
  .max(253)
  .regex(
    /^(\*\.)?[a-z0-9]([a-z0-9.-]*[a-z0-9])?(:\d{1,5})?$/,
    "Give host names, such as registry.example.com.",
  );
export const variableName = z
  .string()
  .trim()
  .regex(/^[A-Z_][A-Z0-9_]*$/, "A name consists of capital letters, digits and underscores.")
  .max(200);

export const environmentSpec = z.looseObject({
  repos: z.array(repository).min(1, "An environment needs a repository.").max(20),
  setup_commands: z.array(command).max(200).default([]),
  test_command: command.optional(),
  start_command: command.optional(),
  preview_url: z.string().max(2000).optional(),
  rebuild_every_hours: z.int().min(1).max(168).nullable().optional(),
  rebuild_on_push: z.boolean().optional(),
  machine: z.enum(MACHINE_SIZES).optional(),
  env: z.record(z.string().regex(/^[A-Za-z_]\w*$/), z.string()).default({}),
  egress_allowlist: z.array(host).max(200).default([]),
});
