/**
 * Shows added and deleted line counts side by side, zeros included.
 */
export const ChangedLines = ({ additions, deletions }: { additions: number; deletions: number }) => (
  <span className="core-lines">
    <span>+{additions}</span>
    <span>−{deletions}</span>
  </span>
);
