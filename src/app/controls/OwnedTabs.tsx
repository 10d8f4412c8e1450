/**
 * The list of tabs for those who hear the page. It stands beside the tabs and names them by their ids, so that the
 * buttons between them, such as those that close one, aren't taken for part of the list.
 */
export const OwnedTabs = ({ label, ids }: { label: string; ids: readonly string[] }) =>
  ids.length > 0 && <span role="tablist" aria-label={label} aria-owns={ids.join(" ")} />;
