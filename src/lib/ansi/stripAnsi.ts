/** Every part may be missing, so a match never starts over: output is long, and anybody may have written it. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
const SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*[@-~]?|\][^\x07\x1b\n]*(?:\x07|\x1b\\)?|[ -/]*[0-~]?)/g;

/** Command output without colors, cursor movements and titles. */
export const stripAnsi = (text: string): string => text.replace(SEQUENCE, "");
