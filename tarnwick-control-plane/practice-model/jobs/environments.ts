/*
 * Proposes setup, test and start commands from the files that come with the question. The first
 * entry of the table whose file is there decides alone, so a project with both package.json and a
 * Makefile is set up by npm. With none of them the command list is empty, and the notes carry just
 * the label.
 */
import { SETUP_SYSTEM } from "../../environments/setupAgent.ts";
import { type ModuleJob, PRACTICE_LABEL } from "./modules.ts";

interface Setup {
  setup_commands: string[];
  test_command?: string | undefined;
  start_command?: string | undefined;
}

/** Of the first file that the project has. */
const SETUPS: readonly [file: string, setup: (text: string, files: string[]) => Setup][] = [
  [
    "package.json",
    (text, files) => {
      const { scripts = {}, dependencies, devDependencies } = JSON.parse(text) as Record<string, object>;
      // Missing dependency groups spread to nothing, so a package without libraries gets no
      // install step.
      const hasLibraries = Object.keys({ ...dependencies, ...devDependencies }).length > 0;
      // npm ci needs a lock file and fails without one, so the file list decides.
      const install = files.includes("package-lock.json") ? "npm ci" : "npm install";
      return {
        setup_commands: [
          ...(hasLibraries ? [install] : []),
          ...("build" in scripts ? ["npm run build"] : []),
        ],
        test_command: "test" in scripts ? "npm test" : undefined,
        start_command: "dev" in scripts ? "npm run dev" : "start" in scripts ? "npm start" : undefined,
      };
    },
  ],
  ["Cargo.toml", () => ({ setup_commands: ["cargo build"], test_command: "cargo test" })],
  ["go.mod", () => ({ setup_commands: ["go build ./..."], test_command: "go test ./..." })],
  [
    "Makefile",
    (text) => ({ setup_commands: ["make"], test_command: /^test:/m.test(text) ? "make test" : undefined }),
  ],
  [
    "requirements.txt",
    () => ({ setup_commands: ["python3 -m venv .venv", ".venv/bin/pip install -r requirements.txt"] }),
  ],
];

export const environmentJobs: readonly ModuleJob[] = [
  [
    SETUP_SYSTEM,
    ({ data }) => {
      const textOf = (title: string) => data.find((part) => part.title === title)?.text;
      const files = textOf("Files")?.split("\n") ?? [];
      // Comparing with undefined lets an empty file, such as a blank requirements.txt, count as
      // present.
      const [name, setup] = SETUPS.find(([file]) => textOf(file) !== undefined) ?? [];
      const found = name && setup ? setup(textOf(name) ?? "", files) : { setup_commands: [] };
      return { ...found, notes: `${name ? `Read from ${name}. ` : ""}${PRACTICE_LABEL}` };
    },
  ],
];
