/** A short answer that repeats how the user wants to reply. */
export function mailReply(prompt: string): string {
  const [, sender = "", subject = ""] = /^<email from="([^"]*)" subject="([^"]*)">/.exec(prompt) ?? [];
  const wish = /\nHow to reply: (.+)$/.exec(prompt)?.[1];
  const thanks = `Thank you for your email${subject && ` about “${subject}”`}.`;
  return `Hello ${sender},\n\n${thanks} ${wish ?? "I'll get back to you soon."}\n\nBest regards`;
}
