/**
 * Holds what the practice model says about itself and the help it gives when it finds no
 * instruction. The examples must stay sentences that the rules in instructions.ts match, since the
 * help promises that they can be followed.
 */
export const ABOUT =
  "*I'm Tarnwick's built-in practice model, not an AI: I only follow plain instructions. To connect a real model, start a local model server such as Ollama, or enter any OpenAI-compatible server under [Settings › Models](tarnwick://settings/models).*";

const EXAMPLES = [
  "create hello.py that prints hi",
  "replace hi with hello in hello.py",
  "run `python3 hello.py`",
  "read README.md",
  "list the files",
  "explain this project",
  "ask me whether to use tabs or spaces",
  "make a plan for the login page",
];
/** For a plain chat, which reaches no files. */
const EXAMPLES_OF_WORDS = [
  "create hello.py that prints hi",
  "make a plan for the login page",
  "say “good morning”",
];

/**
 * Without tools, the examples that need existing files or commands are left out.
 */
export const helpFor = (hasTools: boolean): string =>
  `I didn't find an instruction that I can follow. Try one of these, or several joined by “then”:

${(hasTools ? EXAMPLES : EXAMPLES_OF_WORDS).map((example) => `- [${example}](tarnwick://say)`).join("\n")}`;
