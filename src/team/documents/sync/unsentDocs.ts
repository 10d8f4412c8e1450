/** Begins the name under which the page's storage holds what was written into a document and not sent. */
export const UNSENT_DOCS = "tarnwick.doc.unsent.";

/** Told without the code of the documents, which a start seldom needs. */
export const hasUnsentDocs = (): boolean =>
  Object.keys(localStorage).some((key) => key.startsWith(UNSENT_DOCS));
