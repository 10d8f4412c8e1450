/*
 * Puts the drive on HTTP and ties it to the file service, the clock and the live connections. A
 * request is first checked for its shape by a zod schema, then for the account's level on the item
 * or folder it names, and only then reaches the functions that read or change something. Most of
 * those functions take the level for granted, so the order within a handler matters. Folders,
 * files, the trash, shares and links all meet here, and links are presented as shares.
 */
import { z } from "zod";
import { DRIVE_VIEWS, type DriveUsage, type TrashedFile } from "../../src/lib/drive/records.ts";
import { formatDay } from "../../src/lib/format/time.ts";
import { findAccount, findMember } from "../accounts/accounts.ts";
import type { Group } from "../group.ts";
import { listShares, requireLevel } from "../rights/items.ts";
import { failure } from "../shared/errors.ts";
import { applyChange, withRead } from "../shared/joinChanges.ts";
import { valid } from "../shared/validation.ts";
import {
  currentVersion,
  driveFileMigrations,
  listFileVersions,
  makeCurrent,
  mayOpenFile,
  registerUpload,
  removeFile,
  renameFile,
  requireFile,
  restoreVersion,
} from "./files.ts";
import {
  createFolder,
  deleteFolder,
  findName,
  folderMigrations,
  renameFolder,
  requireFolder,
} from "./folders.ts";
import { createLink, linkMigrations, listLinks, removeLink } from "./links.ts";
import { listFolder, listView } from "./listing.ts";
import { share } from "./shares.ts";
import {
  emptyExpired,
  listTrash,
  moveToTrash,
  requireTrashed,
  restoreFromTrash,
  trashMigrations,
} from "./trash.ts";
import { readUsage } from "./usage.ts";

/**
 * Trimming comes first, so a name of nothing but spaces is refused as empty, and 200 characters
 * are counted without the spaces around them.
 */
const name = z.string().trim().min(1, "Give it a name.").max(200, "The name is too long.");
const visibility = z.enum(["private", "workspace"]).default("private");
/**
 * Left out or null, both mean the top of the drive.
 */
const folderId = z.string().nullable().default(null);
/**
 * With a `folder_id` the view plays no part.
 */
const place = z.object({
  view: z.enum(DRIVE_VIEWS.map(([id]) => id)).default("mine"),
  folder_id: z.string().optional(),
});
const newFolder = z.object({ name, parent_id: folderId, visibility });
const newFile = z.object({
  /** A new version keeps the name of the file. */
  name: z.string().default(""),
  size_bytes: z.int().min(0),
  content_type: z.string().default(""),
  folder_id: folderId,
  visibility,
  replaces: z.string().nullable().default(null),
});
const target = z.object({ doc_id: z.string().optional(), folder_id: z.string().optional() });
/**
 * "owner" can't be given by request; that level comes about in other ways, such as when somebody
 * leaves.
 */
const newShare = target.extend({
  email: z.string().trim().min(1, "Enter an e-mail address."),
  role: z.enum(["viewer", "editor"]),
});
/** A document, a file or a folder. */
const itemIn = ({ doc_id, folder_id }: z.output<typeof target>) => doc_id ?? folder_id ?? "";

/** A share has no id of its own, but is named by item and person. This stands in place of the person for a link. */
const LINK = "link-";
/**
 * Item "a" and person "b" make "a.b", which the DELETE route splits at the dot again. Neither part
 * may contain a dot itself.
 */
const shareId = (itemId: string, accountId: string) => `${itemId}.${accountId}`;

/**
 * The steps of the trash read `drive_versions` and `files`, so these tables have to exist before
 * it.
 */
export const driveGroup: Group = {
  migrations: [folderMigrations, driveFileMigrations, trashMigrations, linkMigrations],
  mount(app, services) {
    const { db, files, clock, live, address } = services;
    // Adding to a file takes an editor; whatever else is wanted takes a viewer.
    files.decideRights((account, fileId, wanted) =>
      mayOpenFile(db, account, fileId, wanted === "add" ? "editor" : "viewer"),
    );
    // Of two that were on their way at once, the one that came last.
    files.onChecked(({ id, status }) => status === "clean" && makeCurrent(db, id));
    clock.define("drive-trash", () => emptyExpired(services));
    // At twenty past each hour, so something may outstay its thirty days by up to an hour.
    clock.every("drive-trash", "expired", "20 * * * *");

    app.get("/v1/drive", valid("query", place), (c) => {
      const { view, folder_id } = c.req.valid("query");
      if (!folder_id) return c.json(listView(db, c.var.account, view));
      // Has to come before `listFolder`, which calls an account without any level a viewer instead
      // of refusing it.
      requireFolder(db, c.var.account, folder_id);
      return c.json(listFolder(db, c.var.account, folder_id));
    });
    app.get("/v1/drive/usage", (c) => c.json(readUsage(services, c.var.account) satisfies DriveUsage));

    app.post("/v1/drive/folders", valid("json", newFolder), (c) => {
      const { parent_id: parentId, ...folder } = c.req.valid("json");
      // Making something in a folder takes an editor of that folder. At the top there is no folder
      // to ask about.
      if (parentId) requireFolder(db, c.var.account, parentId, "editor");
      return c.json(createFolder(db, c.var.account, { ...folder, parentId }), 201);
    });
    app.patch("/v1/drive/folders/:id", valid("json", withRead(z.object({ name }))), (c) => {
      const id = c.req.param("id");
      requireFolder(db, c.var.account, id, "owner");
      // The stored name goes in along with what the request sent, and what `applyChange` makes of
      // the two is saved.
      renameFolder(db, id, applyChange({ name: findName(db, id) ?? "" }, c.req.valid("json")).name);
      return c.json({});
    });
    app.delete("/v1/drive/folders/:id", (c) => {
      requireFolder(db, c.var.account, c.req.param("id"), "owner");
      deleteFolder(db, c.var.account, c.req.param("id"));
      return c.body(null, 204);
    });

    app.post("/v1/drive/files", valid("json", newFile), (c) => {
      const { account } = c.var;
      const { size_bytes, content_type, folder_id, ...file } = c.req.valid("json");
      if (folder_id) requireFolder(db, account, folder_id, "editor");
      // `file` still holds `name`, `visibility` and `replaces`, which pass through under their own
      // names.
      const upload = { ...file, sizeBytes: size_bytes, contentType: content_type, folderId: folder_id };
      return c.json(registerUpload(services, account, upload), 201);
    });
    app.patch("/v1/drive/files/:id", valid("json", withRead(z.object({ name }))), (c) => {
      // The id in the path is traded for that of the item, which the calls below work with. An
      // editor is enough here, while renaming a folder takes an owner.
      const itemId = requireFile(db, c.var.account, c.req.param("id"), "editor");
      // The name is kept with the current version, not with the item.
      const { name = "" } = services.files.find(currentVersion(db, itemId) ?? "") ?? {};
      renameFile(services, itemId, applyChange({ name }, c.req.valid("json")).name);
      return c.json({});
    });
    app.delete("/v1/drive/files/:id", (c) => {
      // Only moves it: the versions stay stored until the trash is emptied or somebody deletes the
      // file there.
      moveToTrash(db, c.var.account, requireFile(db, c.var.account, c.req.param("id"), "owner"));
      return c.body(null, 204);
    });
    app.get("/v1/drive/files/:id/versions", (c) =>
      c.json({
        versions: listFileVersions(db, requireFile(db, c.var.account, c.req.param("id"))),
      }),
    );
    app.post("/v1/drive/files/:id/restore", (c) => {
      const fileId = c.req.param("id");
      requireFile(db, c.var.account, fileId, "editor");
      // Takes the id from the path, which says which version is to return; the item id that
      // `requireFile` answers wouldn't tell.
      restoreVersion(services, fileId);
      return c.json({});
    });

    const days = z.int().min(1).max(7, "A link works for seven days at most.").default(7);
    app.post("/v1/drive/files/:id/links", valid("json", z.object({ days })), (c) => {
      const itemId = requireFile(db, c.var.account, c.req.param("id"), "editor");
      const { secret, expiresAt } = createLink(db, c.var.account, itemId, c.req.valid("json").days);
      // The address with the secret is handed out here; the list of shares names a link by its
      // hash instead.
      return c.json({ url: `${address()}/drive/${secret}`, expires_at: expiresAt.toISOString() }, 201);
    });

    app.get("/v1/drive/trash", (c) =>
      c.json({ files: listTrash(db, c.var.account) satisfies TrashedFile[] }),
    );
    app.post("/v1/drive/trash/:id/restore", (c) => {
      // The right is checked inside, in the same transaction that brings the file back.
      restoreFromTrash(db, c.var.account, c.req.param("id"));
      return c.json({});
    });
    app.delete("/v1/drive/trash/:id", (c) => {
      // `removeFile` isn't told who asks, so this check has to stand before it. It also keeps the
      // route to files that are in the trash.
      requireTrashed(db, c.var.account, c.req.param("id"));
      removeFile(services, c.req.param("id"));
      return c.body(null, 204);
    });

    app.get("/v1/drive/shares", valid("query", target), (c) => {
      const itemId = itemIn(c.req.valid("query"));
      requireLevel(db, c.var.account, itemId, "owner");
      const shares = listShares(db, itemId)
        // Neither the workspace, nor people who have left, nor whoever looks after it for one of them.
        .filter(({ sharedWith, level }) => level !== "owner" && findAccount(db, sharedWith))
        .map(({ sharedWith, level, name, email }) => ({
          id: shareId(itemId, sharedWith),
          email,
          name,
          role: level,
        }));
      // Links take the form of shares, so one list and one DELETE route serve both. A link with
      // the hash "9f" on item "a" gets the id "a.link-9f".
      const links = listLinks(db, itemId).map(({ hash, expires_at, maker }) => ({
        id: shareId(itemId, `${LINK}${hash}`),
        email: "",
        name: `Anyone with the link from ${maker ?? "somebody who has left"}, until ${formatDay(new Date(expires_at).toISOString(), "en-US")}`,
        role: "viewer",
      }));
      return c.json({ shares: [...shares, ...links] });
    });
    app.post("/v1/drive/shares", valid("json", newShare), (c) => {
      const { email, role, ...target } = c.req.valid("json");
      const itemId = itemIn(target);
      // Asked before the address is looked up, so only an owner learns who is a member of the
      // workspace.
      requireLevel(db, c.var.account, itemId, "owner");
      const person = findMember(db, c.var.account.tenantId, email);
      if (!person)
        throw failure(404, `Nobody in your workspace has the address ${email}. Invite them first.`);
      // Whoever gets this far is an owner, so `share` never runs here with the same person as
      // giver and receiver.
      if (person.id === c.var.account.id) throw failure(422, "This is yours already.");
      share(db, c.var.account, itemId, person.id, role);
      // After `share` has stored the change, so that the recheck goes by the new rights.
      live.recheckAll();
      return c.json({ id: shareId(itemId, person.id) }, 201);
    });
    app.delete("/v1/drive/shares/:id", (c) => {
      const [itemId = "", accountId = ""] = c.req.param("id").split(".");
      requireLevel(db, c.var.account, itemId, "owner");
      // "link-9f" is a link and loses its prefix to give the hash; anything else is a person,
      // whose share ends with null as the level.
      if (accountId.startsWith(LINK)) removeLink(db, itemId, accountId.slice(LINK.length));
      else share(db, c.var.account, itemId, accountId, null);
      live.recheckAll();
      return c.body(null, 204);
    });
  },
};
