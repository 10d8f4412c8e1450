/**
 * What programs get of the user's environment, whoever starts them: terminals, hooks, agents, git. Nothing that looks
 * like a secret: what they print is often read by others.
 */

const SECRET_ENV_PATTERNS: readonly RegExp[] = [
  /TOKEN/i,
  /SECRET/i,
  /API[_-]?KEY/i,
  /PASSWORD/i,
  /PASSWD/i,
  /PRIVATE[_-]?KEY/i,
  /CREDENTIAL/i,
  /^AWS_(ACCESS_KEY_ID|SECRET_ACCESS_KEY|SESSION_TOKEN|SECURITY_TOKEN)$/i,
  /^STRIPE_/i,
  /^GH_(ENTERPRISE_)?TOKEN$/i,
  /^GITHUB_TOKEN$/i,
  /^TARNWICK_.*(TOKEN|KEY|SECRET)/i,
  /^OPENAI_/i,
  /^ANTHROPIC_/i,
  /^KIMI_/i,
  /^CSC_(LINK|KEY_PASSWORD)$/i,
  /^APPLE_(ID|APP_SPECIFIC_PASSWORD|TEAM_ID|API_KEY|API_ISSUER)$/i,
];

export function isSecretEnvKey(name: string): boolean {
  return SECRET_ENV_PATTERNS.some((pattern) => pattern.test(name));
}

export function withoutSecrets(env: Record<string, string | undefined>): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) {
    if (value !== undefined && !isSecretEnvKey(name)) kept[name] = value;
  }
  return kept;
}

/** For programs in a terminal of the application. */
export const redactEnv = (env: Record<string, string | undefined>) => ({
  ...withoutSecrets(env),
  TERM: "xterm-256color",
});
