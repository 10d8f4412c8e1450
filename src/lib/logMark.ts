/** Between a session's text and each change that was appended to it; no JSON text holds it. */
export const LOG_MARK = "\u001e";
