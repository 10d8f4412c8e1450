/** The colors, fonts and tone of a company: boards and pictures are made in them. */
import type { BrandKit } from "../../../src/lib/design/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";

/**
 * The table itself doesn't limit a tenant to one default kit; saveKit keeps that rule.
 */
export const brandKitMigrations: Migrations = {
  group: "design-brand-kits",
  steps: [
    `CREATE TABLE design_brand_kits (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       colors TEXT NOT NULL,
       fonts TEXT NOT NULL,
       voice TEXT NOT NULL,
       is_default INTEGER NOT NULL
     );
     CREATE INDEX design_brand_kits_by_tenant ON design_brand_kits (tenant_id);`,
  ],
};

/**
 * Colors and fonts are stored as JSON text and the default as 0 or 1; listKits turns them back.
 */
type Row = Omit<BrandKit, "colors" | "fonts" | "is_default"> & {
  colors: string;
  fonts: string;
  is_default: number;
};

/**
 * Names are sorted without regard to case, and rowid settles equal ones, so the order stays the
 * same between calls.
 */
export const listKits = (db: Database, { tenantId }: Account): BrandKit[] =>
  db
    .all<Row>(
      `SELECT id, name, colors, fonts, voice, is_default FROM design_brand_kits
       WHERE tenant_id = ? ORDER BY name COLLATE NOCASE, rowid`,
      tenantId,
    )
    .map((row) => ({
      ...row,
      colors: JSON.parse(row.colors),
      fonts: JSON.parse(row.fonts),
      is_default: row.is_default === 1,
    }));

export function requireKit(db: Database, account: Account, id: string): BrandKit {
  // Searching the tenant's own list means that the id of another tenant's kit ends in the same 404
  // as an unknown one.
  const kit = listKits(db, account).find((known) => known.id === id);
  if (!kit) throw failure(404, "This brand kit doesn't exist any more.");
  return kit;
}

/** The one that everything is made with unless somebody picks another. */
export const defaultKit = (db: Database, account: Account): BrandKit | null =>
  listKits(db, account).find(({ is_default }) => is_default) ?? null;

/** Adds it or takes the place of the one with the same id. There is one default at most. */
export function saveKit(
  db: Database,
  { tenantId }: Account,
  { id = newId("kit"), name, colors, fonts, voice, is_default }: Omit<BrandKit, "id"> & { id?: string },
): BrandKit {
  db.transaction(() => {
    // The old default is cleared first: if A is the default and B is saved as one, A drops to 0
    // before B is written with 1. Saving A with is_default false clears nothing else and leaves no
    // default, so defaultKit returns null.
    if (is_default) db.run("UPDATE design_brand_kits SET is_default = 0 WHERE tenant_id = ?", tenantId);
    // Updating on a conflict keeps the row and its rowid, so a changed kit holds its place among
    // kits of the same name.
    db.run(
      `INSERT INTO design_brand_kits VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET
       name = excluded.name, colors = excluded.colors, fonts = excluded.fonts, voice = excluded.voice,
       is_default = excluded.is_default`,
      id,
      tenantId,
      name,
      JSON.stringify(colors),
      JSON.stringify(fonts),
      voice,
      Number(is_default),
    );
  });
  // Put together from the input, with the id that may just have been made, so the caller learns it
  // without another query.
  return { id, name, colors, fonts, voice, is_default };
}
