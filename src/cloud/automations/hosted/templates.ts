/*
 * Holds ready-made cloud automations: a name, the trigger that starts each, and the prompt that
 * its agent gets. Scheduled ones add a cron line, and those that should only report add a filter.
 * The trigger is a plain string here, so the compiler won't notice one that is absent from
 * CLOUD_AUTOMATION_TRIGGERS; keep the two lists in step by hand.
 */
import type { CloudAutomationFilters } from "./client.ts";

export interface CloudAutomationTemplate {
  name: string;
  trigger: string;
  /**
   * Belongs to the schedule trigger: five fields, read in UTC. "0 6 * * 1" is Monday at 06:00 UTC,
   * whatever the user's own time zone is.
   */
  cron?: string;
  prompt: string;
  /**
   * The three templates whose prompts forbid changing files set agent_mode to "ask". The two that
   * may push commits leave the filters out.
   */
  filters?: CloudAutomationFilters;
}

/**
 * The <number>, <owner> and <repo> marks are plain text for the agent to fill in; nothing is
 * substituted in this string, although it stands in backticks.
 */
export const SECURITY_REVIEW_PROMPT = `Review this pull request for security problems only: injection (SQL, shell, template, prompt), broken authentication or authorization (missing checks, privilege escalation, IDOR), secrets in code, unsafe deserialization, SSRF, path traversal, XSS, insecure crypto, risky data handling (PII in logs, missing encryption), and agent tools or MCP servers that get auto-approved.

Read the diff with "gh pr diff <number>" and the surrounding code. For every real issue leave ONE inline review comment on the exact line with "gh api repos/<owner>/<repo>/pulls/<number>/reviews" (event=COMMENT, body, and one comment with path, line and body). Start each comment with the severity (Critical / High / Medium / Low), say what an attacker could do, and give the fix. Do not comment on style or non-security bugs. If you find nothing, leave a single review comment saying so. Do not change any files.`;

/**
 * The names also serve as button labels and as the names of the automations made from them. The
 * hosted test finds "Weekly vulnerability scan" by that text, so renaming it breaks the test.
 */
export const CLOUD_AUTOMATION_TEMPLATES: readonly CloudAutomationTemplate[] = [
  {
    name: "Security review on every PR",
    trigger: "github_pr_opened",
    prompt: SECURITY_REVIEW_PROMPT,
    filters: { agent_mode: "ask" },
  },
  {
    name: "Weekly vulnerability scan",
    trigger: "schedule",
    cron: "0 6 * * 1",
    prompt:
      "Scan this repository for vulnerabilities. Run the dependency auditors that apply to it (such as npm audit, pip-audit, cargo audit or govulncheck), and look for committed secrets and insecure settings. Do not change any files. End with a table of findings, ordered by severity: the package or file, why it matters, and the fix.",
    filters: { agent_mode: "ask" },
  },
  {
    name: "Triage failed workflows",
    trigger: "github_workflow_run",
    prompt:
      "A workflow run failed. Its failing jobs and the end of their logs are below: find the root cause. If it is a real bug, fix it on a new branch and open a pull request that explains the cause. If it is flaky infrastructure, report that and change nothing.",
  },
  {
    name: "Auto-fix PR review comments",
    trigger: "github_pr_review_comment",
    prompt:
      "A reviewer commented on this pull request. Make every change that they asked for on the pull request's branch, run the relevant tests, and push. Where you disagree with a comment, explain why instead of changing the code.",
  },
  {
    name: "Weekly team digest",
    trigger: "schedule",
    cron: "0 8 * * 1",
    prompt:
      "Write the team's digest of last week from this repository's history and branches: what shipped, what is begun and whose it is, decisions that commits and changed documents tell of, and the three things most worth attention. Name the commit or file behind each. Stay under 300 words, and do not change any files.",
    filters: { agent_mode: "ask" },
  },
];
