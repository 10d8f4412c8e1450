import type { Reporter, TestCase } from "vitest/node";

/** Says why a test needed a second try. Once that has passed, the usual report keeps it to itself. */
export class RetryReasons implements Reporter {
  onTestCaseResult(test: TestCase): void {
    const result = test.result();
    if (result.state !== "passed") return;
    for (const { message, stack } of result.errors ?? []) {
      const ownLines = (stack || message).split("\n").filter((line) => !line.includes("node_modules"));
      console.log(`"${test.fullName}" needed a second try, after: ${ownLines.join("\n")}`);
    }
  }
}
