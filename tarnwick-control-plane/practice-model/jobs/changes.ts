/*
 * Turns the diff inside a prompt into a commit message, a pull request text or a review. Each of
 * the three reads the changed files anew with readDiff and builds its Markdown from their paths
 * and lines. The review goes by line patterns alone and says so in its text.
 */
import { type ChangedFile, commitSubject, describeFile, readDiff } from "./diffSummary.ts";

const sentence = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
/**
 * The last place goes to the remainder, so the list never exceeds the limit: with 7 files and a
 * limit of 4, three are named and the fourth line says "Change 4 more files".
 */
const bullets = (files: ChangedFile[], most: number) => {
  const shown = files.slice(0, most).map((file) => `- ${sentence(describeFile(file))}`);
  const left = files.length - most;
  return (left > 0 ? [...shown.slice(0, -1), `- Change ${left + 1} more files`] : shown).join("\n");
};

export function commitMessage(prompt: string): string {
  const files = readDiff(prompt);
  if (files.length === 0) return "chore: update files";
  return files.length === 1 ? commitSubject(files) : `${commitSubject(files)}\n\n${bullets(files, 3)}`;
}

export function pullRequestText(prompt: string): string {
  const files = readDiff(prompt);
  // Cuts the part up to the first colon, such as "chore: ", which belongs in a commit subject
  // only.
  const title = sentence(commitSubject(files).replace(/^[^:]+: /, ""));
  const tests = files.filter(({ path }) => /test|spec/i.test(path));
  const testing = tests.length ? bullets(tests, 4) : "- Not covered by a test in this change";
  const summary = files.length > 1 ? bullets(files, 4) : `${bullets(files, 4)}\n- No other file is touched`;
  return `${title}\n\n## Summary\n\n${summary}\n\n## Testing\n\n${testing}`;
}

/** What can be seen without understanding the code. */
const FINDINGS: [RegExp, string][] = [
  [/console\.log|\bprint\(|dbg!|debugger/, "leaves debug output"],
  [/\b(TODO|FIXME|XXX)\b/, "leaves a note to finish something"],
  [/(password|secret|api_?key|token)\s*[:=]\s*["'][^"']{6,}/i, "looks like a secret in the source"],
  [/\beval\(|innerHTML\s*=|dangerouslySetInnerHTML/, "runs or renders text as code"],
  [/catch\s*(\([^)]*\))?\s*\{\s*\}/, "swallows an error"],
];

export function codeReview(prompt: string): string {
  const files = readDiff(prompt);
  const notes = files.flatMap(({ path, added }) =>
    FINDINGS.flatMap(([pattern, text]) => {
      // Only added lines are searched, and a file gets at most one note per pattern, showing the
      // first line that fits.
      const line = added.find((candidate) => pattern.test(candidate));
      return line ? [`- \`${path}\` ${text}: \`${line.trim().slice(0, 80)}\``] : [];
    }),
  );
  const lines = files.reduce((sum, file) => sum + file.added.length + file.removed.length, 0);
  const head = `Changes ${files.length} file${files.length === 1 ? "" : "s"}, ${lines} line${lines === 1 ? "" : "s"}.`;
  const none = "- No debug output, secret, swallowed error or open note found.";
  return `${head} *Checked by pattern only: the practice model can't judge code.*\n\n${notes.join("\n") || none}`;
}
