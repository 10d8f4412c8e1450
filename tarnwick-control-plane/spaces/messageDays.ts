const KEYS = { channel: "m.channel_id", person: "coalesce(m.author_id, m.author_name)" };

/** What goes on in private channels and direct messages is nobody else's business, not even as a number. */
const add = (which: string, sign: 1 | -1): string =>
  Object.entries(KEYS)
    .map(
      ([dimension, key]) => `INSERT INTO spaces_message_days
        SELECT m.tenant_id, '${dimension}', substr(m.created_at, 1, 10), ${key}, ${sign} * count(*)
        FROM spaces_messages m JOIN spaces_channels c ON c.id = m.channel_id AND c.kind = 'public'
        WHERE m.deleted = 0 AND ${which}
        GROUP BY 1, 3, 4
        ON CONFLICT DO UPDATE SET n = n + excluded.n;`,
    )
    .join("\n");

const ANOTHER = "UPDATE OF deleted, channel_id, author_id ON spaces_messages";

/** How many messages each day has, kept up with every change: to count millions anew holds up everybody. */
export const messageDays = `
  CREATE TABLE spaces_message_days (
    tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
    dimension TEXT NOT NULL,
    day TEXT NOT NULL,
    -- Of the channel or the person; the name of somebody without an account here
    key TEXT NOT NULL,
    n INTEGER NOT NULL,
    PRIMARY KEY (tenant_id, dimension, day, key)
  ) WITHOUT ROWID;
  CREATE TRIGGER spaces_day_added AFTER INSERT ON spaces_messages BEGIN ${add("m.id = new.id", 1)} END;
  CREATE TRIGGER spaces_day_before BEFORE ${ANOTHER} BEGIN ${add("m.id = old.id", -1)} END;
  CREATE TRIGGER spaces_day_after AFTER ${ANOTHER} BEGIN ${add("m.id = new.id", 1)} END;
  CREATE TRIGGER spaces_day_removed BEFORE DELETE ON spaces_messages BEGIN ${add("m.id = old.id", -1)} END;
  -- An import is complete.
  CREATE TRIGGER spaces_days_opened AFTER UPDATE OF kind ON spaces_channels WHEN old.kind <> 'public' BEGIN
    ${add("m.channel_id = new.id", 1)}
  END;
  ${add("true", 1)}`;
