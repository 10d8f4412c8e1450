/**
 * Offers ready-made automations as plain data: each entry has a name and a description to choose
 * it by, and a prompt that holds the whole instruction. The entries carry no trigger, schedule or
 * folder, so whoever turns one into an automation has to supply those. `as const` makes the array
 * and its fields readonly and keeps their texts as literal types, so code that wants to change an
 * entry has to copy it first.
 */
export const LOCAL_AUTOMATION_TEMPLATES = [
  {
    name: "Find critical bugs",
    description: "Scan the codebase for likely critical defects and report them.",
    prompt:
      "Review the codebase for critical bugs: crashes, data loss, race conditions, and incorrect error handling. Produce a prioritized list with file references and a suggested fix for each.",
  },
  {
    name: "Scan codebase for vulnerabilities",
    description: "Look for OWASP Top 10 issues and insecure patterns.",
    prompt:
      "Audit the codebase for security vulnerabilities (OWASP Top 10): injection, broken auth, secrets in source, insecure deserialization, SSRF, and missing input validation. Report findings with severity.",
  },
  {
    name: "Generate docs",
    description: "Produce or refresh documentation for public modules.",
    prompt:
      "Generate developer documentation for the public modules and exported APIs. Cover purpose, usage examples, and important edge cases. Write Markdown suitable for a docs site.",
  },
  {
    name: "Add test coverage",
    description: "Identify untested code paths and add tests.",
    prompt:
      "Identify the most important untested code paths and add unit tests to cover them. Prefer fast, deterministic tests and follow the existing test conventions in the repo.",
  },
] as const;
