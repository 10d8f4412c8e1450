/**
 * The channels that an account may read, for a query with the workspace as ?1 and the account as ?2. Whatever is
 * asked about a conversation, its messages or its files goes through this.
 */
export const READABLE_CHANNELS = `(SELECT id FROM spaces_channels WHERE tenant_id = ?1 AND kind = 'public'
  UNION ALL SELECT channel_id FROM spaces_members WHERE account_id = ?2)`;
