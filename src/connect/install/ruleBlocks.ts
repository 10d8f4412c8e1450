/** Rules of the marketplace stand in the project's root rules file, each between two marks. */
const ruleBlockMarkers = (id: string) => ({
  begin: `<!-- tarnwick:rule:${id} -->`,
  end: `<!-- /tarnwick:rule:${id} -->`,
});

export const hasRuleBlock = (text: string, id: string): boolean => text.includes(ruleBlockMarkers(id).begin);

export function withRuleBlock(text: string, id: string, name: string, rule: string): string {
  if (hasRuleBlock(text, id)) return text;
  const { begin, end } = ruleBlockMarkers(id);
  const gap = text && !text.endsWith("\n") ? "\n" : "";
  return `${text}${gap}${begin}\n## ${name}\n${rule}\n${end}\n`;
}

/** Unchanged when one of the marks is missing: nobody knows then where the rule ends. */
export function withoutRuleBlock(text: string, id: string): string {
  const { begin, end } = ruleBlockMarkers(id);
  const from = text.indexOf(begin);
  const to = text.indexOf(end, from);
  if (from < 0 || to < 0) return text;
  return text.slice(0, from).replace(/\n+$/, "\n") + text.slice(to + end.length).replace(/^\n+/, "");
}
