/** With these, models begin a call that they write into their text. */
export const CALL_MARKS = [
  "<tool_call>",
  "<function=",
  "<function_calls>",
  "<invoke name=",
  "<start_function_call>",
  "<minimax:tool_call>",
  "[TOOL_CALLS]",
  "<|python_tag|>",
  "<|tool_call",
  "<｜tool▁call",
  "<｜DSML｜",
  "<|channel|>commentary to=",
  "<|START_ACTION|>",
];
